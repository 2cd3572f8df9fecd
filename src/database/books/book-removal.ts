import { type Kysely, type RawBuilder, sql } from 'kysely'
import { isDownloaded } from '#app/database/entries/bookorbit-libraries.ts'
import { db, inTransaction } from '#app/database/handles.ts'
import { replaceDeletedPrimaries } from '#app/database/links/primary-election.ts'
import { transferToCopies } from '#app/database/links/transfer-to-copies.ts'
import type { Database } from '#app/database/schema.ts'
import { valueList } from '#app/database/value-list.ts'
import { tablesGoneWhen } from './belongings.ts'
import { forgetFormerBooks } from './former-books.ts'

/*
 * Removes books from the library, with what belongs to them, except for what `belongings.ts` keeps. The caller removes the
 * files.
 */

async function removeBooks(handle: Kysely<Database>, bookUuids: RawBuilder<string>): Promise<void> {
  await transferToCopies(handle, bookUuids)
  for (const table of tablesGoneWhen('deleted'))
    await sql`delete from ${sql.table(table)} where book_uuid in ${bookUuids}`.execute(handle)
  await forgetFormerBooks(handle, bookUuids)
  await handle.deleteFrom('book').where('uuid', 'in', bookUuids).execute()
  await replaceDeletedPrimaries(handle)
}
/**
 * Runs `work` while the given columns have an index. Deletes that cascade to a table without one read all of it for each
 * deleted row.
 */
export async function withIndexes(
  handle: Kysely<Database>,
  columns: Record<string, string>,
  work: () => Promise<unknown>,
): Promise<void> {
  const entries = Object.entries(columns)
  for (const [table, column] of entries)
    await sql
      .raw(`create index if not exists ${table}_while_deleting on ${table} (${column})`)
      .execute(handle)
  await work()
  for (const [table] of entries) await sql.raw(`drop index ${table}_while_deleting`).execute(handle)
}
/** Deletes any number of books. */
export const removeManyBooks = (handle: Kysely<Database>, bookUuids: RawBuilder<string>): Promise<void> =>
  withIndexes(handle, { highlight: 'book_uuid', bookmark: 'book_uuid' }, () => removeBooks(handle, bookUuids))
export const deleteBook = (bookUuid: string, transaction?: Kysely<Database>): Promise<void> =>
  inTransaction(transaction, (handle) => removeBooks(handle, valueList([bookUuid])))

export async function deleteBooks(bookUuids: readonly string[]): Promise<void> {
  if (bookUuids.length) await inTransaction(undefined, (own) => removeManyBooks(own, valueList(bookUuids)))
}

/** Splits books into those with a downloaded format and the rest. Both keep the given order. */
export async function partitionDownloadedBooks(
  bookUuids: readonly string[],
): Promise<{ downloaded: string[]; rest: string[] }> {
  const found = bookUuids.length
    ? await db
        .selectFrom('book')
        .select('uuid')
        .where('uuid', 'in', valueList(bookUuids))
        .where(isDownloaded('book'))
        .execute()
    : []
  const here = new Set(found.map(({ uuid }) => uuid))
  return {
    downloaded: bookUuids.filter((uuid) => here.has(uuid)),
    rest: bookUuids.filter((uuid) => !here.has(uuid)),
  }
}
