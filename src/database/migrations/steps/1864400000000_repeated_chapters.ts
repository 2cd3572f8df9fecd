import { sql } from 'kysely'
import type { Handle } from '#app/database/migrations/statements.ts'

/**
 * Lists each chapter once in books that contained one for each section of a file, and removes their stored positions.
 * `getPositionsForBook` computes them again.
 */
export async function repeatedChaptersUp(db: Handle): Promise<void> {
  for (const [table, column] of [
    ['ebook', 'manifest'],
    ['readaloud', 'epub_manifest'],
  ] as const) {
    const manifest = sql.ref(column)
    const chapters = sql`json_each(${manifest}, '$.readingOrder') where type = 'object'`
    await sql`update ${sql.table(table)} set positions = null, ${manifest} = json_set(${manifest}, '$.readingOrder', json((
      select json_group_array(json(chapter)) from (
        select value as chapter, min(key) as place from ${chapters} group by value ->> 'href' order by place
      )
    ))) where json_valid(${manifest}) and exists (
      select 1 from ${chapters} group by value ->> 'href' having count(*) > 1
    )`.execute(db)
  }
}
