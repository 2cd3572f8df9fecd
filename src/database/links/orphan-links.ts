import { insertRows, orSkip } from '#app/database/insert-rows.ts'
import { db } from '#app/database/handles.ts'
import type { TableRow } from '#app/database/schema.ts'
import { listed } from '#app/database/value-list.ts'
import { withoutForeignKeys } from '#app/database/connection/without-foreign-keys.ts'

/*
 * Which copies belong together outlives them. Before books are deleted that may come back, their links are noted and
 * then put back without their books; linking gives them to whatever book later has the same key.
 */

export async function snapshotKeyedLinks(bookUuids: readonly string[]): Promise<TableRow<'bookLink'>[]> {
  if (!bookUuids.length) return []
  return db
    .selectFrom('bookLink')
    .selectAll()
    .where('bookUuid', 'in', listed(bookUuids))
    .where('bookKey', 'is not', null)
    .execute()
}

/** Gives the number of links given, whether or not they were needed. */
export async function restoreOrphanLinks(links: readonly TableRow<'bookLink'>[]): Promise<number> {
  if (links.length)
    await withoutForeignKeys((transaction) => insertRows(transaction, 'bookLink', links, orSkip))
  return links.length
}
