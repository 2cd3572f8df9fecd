/*
 * Adds a counter of failed downloads to the three tables that have download columns.
 */
import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

const tables = ['audiobook', 'ebook', 'readaloud']

export async function up(db: Handle) {
  // The default is required: SQLite refuses to add a `not null` column without one. Existing rows
  // start at 0.
  for (const table of tables)
    await addColumns(db, table, { download_failed_attempts: 'integer not null default 0' })
}
export async function down(db: Handle) {
  for (const table of tables) await dropColumns(db, table, 'download_failed_attempts')
}
