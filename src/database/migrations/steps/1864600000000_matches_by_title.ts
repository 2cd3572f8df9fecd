import { type Handle, run } from '#app/database/migrations/statements.ts'

/**
 * Removes matches with books of a reading account that were made by titles without a Latin letter: of these, only the
 * digits counted, so any first volume matched any other. The next change finds the right book.
 */
export const matchesByTitleUp = (db: Handle) =>
  run(db, `delete from book_provider_link where matched_by = 'title' and title not glob '*[A-Za-z]*'`)
