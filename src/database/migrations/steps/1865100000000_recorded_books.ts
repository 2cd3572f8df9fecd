import { type Handle, run } from '#app/database/migrations/statements.ts'

/** Finds the readalouds that this device generated without reading the sentences of all others. */
export const recordedBooksUp = (db: Handle) =>
  run(db, 'create index readaloud_generated_idx on readaloud (generated, book_uuid)')
export const recordedBooksDown = (db: Handle) => run(db, 'drop index readaloud_generated_idx')
