import { addMissingColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

const tables = ['audiobook', 'ebook', 'readaloud']

export async function downloadLastErrorUp(db: Handle) {
  for (const table of tables) await addMissingColumns(db, table, { download_last_error: 'text' })
}
export async function downloadLastErrorDown(db: Handle) {
  for (const table of tables) await dropColumns(db, table, 'download_last_error')
}
