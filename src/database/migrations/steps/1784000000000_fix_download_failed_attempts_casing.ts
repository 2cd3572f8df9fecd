/*
 * Renames `downloadFailedAttempts` to its snake case form in three tables, and back in `down`.
 */
import { columnsOf, run, type Handle } from '#app/database/migrations/statements.ts'

async function rename(db: Handle, from: string, to: string) {
  for (const table of ['audiobook', 'ebook', 'readaloud']) {
    // Checked for each table, because a rename fails if the old column is missing or the new name
    // is taken. A table that already has the wanted name is skipped.
    const present = await columnsOf(db, table)
    if (present.includes(from) && !present.includes(to))
      await run(db, `alter table ${table} rename column ${from} to ${to}`)
  }
}

export const up = (db: Handle) => rename(db, 'downloadFailedAttempts', 'download_failed_attempts')
export const down = (db: Handle) => rename(db, 'download_failed_attempts', 'downloadFailedAttempts')
