import { addMissingColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

const tables = ['audiobook', 'ebook', 'readaloud']

/** Adds the size of a format at the end of its download. If it takes less space later, files are missing. */
export async function downloadedBytesUp(db: Handle) {
  for (const table of tables) await addMissingColumns(db, table, { downloaded_bytes: 'integer' })
}
export async function downloadedBytesDown(db: Handle) {
  for (const table of tables) await dropColumns(db, table, 'downloaded_bytes')
}
