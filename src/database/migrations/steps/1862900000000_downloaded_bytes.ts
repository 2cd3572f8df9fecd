import { addMissingColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

const tables = ['audiobook', 'ebook', 'readaloud']

/** What a format took on the disk when its download ended. Less than that later means that files are missing. */
export async function downloadedBytesUp(db: Handle) {
  for (const table of tables) await addMissingColumns(db, table, { downloaded_bytes: 'integer' })
}
export async function downloadedBytesDown(db: Handle) {
  for (const table of tables) await dropColumns(db, table, 'downloaded_bytes')
}
