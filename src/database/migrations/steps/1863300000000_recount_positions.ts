import { sql } from 'kysely'
import type { Handle } from '#app/database/migrations/statements.ts'

/** Removes the stored lists: they were cut from unpacked files, which gave three times as many. `getPositionsForBook` counts anew. */
export async function recountPositionsUp(db: Handle): Promise<void> {
  for (const table of ['ebook', 'readaloud'])
    await sql`update ${sql.table(table)} set positions = null where positions is not null`.execute(db)
}
