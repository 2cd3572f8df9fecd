import { sql } from 'kysely'
import type { Handle } from '#app/database/migrations/statements.ts'

/**
 * Removes the stored positions of books that contained a chapter for each section of a file. `getPositionsForBook`
 * computes them again.
 */
export async function repeatedChaptersUp(db: Handle): Promise<void> {
  await sql`update ebook set positions = null where positions is not null and exists (
    select 1 from json_each(manifest, '$.readingOrder') group by value ->> 'href' having count(*) > 1
  )`.execute(db)
}
