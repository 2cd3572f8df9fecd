import { sql } from 'kysely'
import type { Handle } from '#app/database/migrations/statements.ts'

/**
 * Removes the stored positions, which were computed from unpacked files and therefore three times too many.
 * `getPositionsForBook` computes them again.
 */
export async function recountPositionsUp(db: Handle): Promise<void> {
  for (const table of ['ebook', 'readaloud'])
    await sql`update ${sql.table(table)} set positions = null where positions is not null`.execute(db)
}
