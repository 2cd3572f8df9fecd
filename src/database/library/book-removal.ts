import { type Kysely, type RawBuilder, type SqlBool, sql } from 'kysely'
import { logger } from '#app/core/logger.ts'
import { db } from '../handles.ts'
import type { Database, TableRowChange } from '../schema.ts'
import { listed } from '../value-list.ts'
import { keepPlaces } from './kept-places.ts'

/*
 * How books leave the library, or only their source. Files are up to the caller. What belongs to a book goes with it;
 * its statuses, reading sessions and place stay.
 */

async function remove(handle: Kysely<Database>, bookUuids: RawBuilder<string>): Promise<void> {
  await keepPlaces(handle, bookUuids)
  // a book can't be deleted while it has one
  await handle.deleteFrom('position').where('bookUuid', 'in', bookUuids).execute()
  await handle.deleteFrom('book').where('uuid', 'in', bookUuids).execute()
}
const inTransaction = <T>(
  transaction: Kysely<Database> | undefined,
  work: (handle: Kysely<Database>) => Promise<T>,
): Promise<T> => (transaction ? work(transaction) : db.transaction().execute(work))

export const deleteBook = (bookUuid: string, transaction?: Kysely<Database>): Promise<void> =>
  inTransaction(transaction, (handle) => remove(handle, listed([bookUuid])))

export async function deleteBooks(
  bookUuids: readonly string[],
  transaction?: Kysely<Database>,
): Promise<void> {
  if (bookUuids.length) await inTransaction(transaction, (handle) => remove(handle, listed(bookUuids)))
}

/** The local copies of what a server no longer has. */
export async function deleteBooksByServerBookUuid(
  serverUuid: string,
  serverBookUuids: readonly string[],
): Promise<void> {
  if (!serverBookUuids.length) return
  const books = sql<string>`(select uuid from book
    where server_uuid = ${serverUuid} and server_book_uuid in ${listed(serverBookUuids)})`
  await db.transaction().execute((transaction) => remove(transaction, books))
}

/** Of a row of `book`. */
const isDownloaded = sql<SqlBool>`book.uuid in (
  select book_uuid from ebook where download_status = 'DOWNLOADED'
  union all select book_uuid from audiobook where download_status = 'DOWNLOADED'
  union all select book_uuid from readaloud where download_status = 'DOWNLOADED')`

/** Those with a whole format here, and the rest; both in the order given. */
export async function partitionDownloadedBooks(
  bookUuids: readonly string[],
  handle: Kysely<Database> = db,
): Promise<{ downloaded: string[]; rest: string[] }> {
  const found = bookUuids.length
    ? await handle
        .selectFrom('book')
        .select('uuid')
        .where('uuid', 'in', listed(bookUuids))
        .where(isDownloaded)
        .execute()
    : []
  const here = new Set(found.map(({ uuid }) => uuid))
  return {
    downloaded: bookUuids.filter((uuid) => here.has(uuid)),
    rest: bookUuids.filter((uuid) => !here.has(uuid)),
  }
}

/** They stay as books of this device. */
async function leaveServer(
  handle: Kysely<Database>,
  bookUuids: RawBuilder<string>,
  values: TableRowChange<'book'> = {},
): Promise<void> {
  await keepPlaces(handle, bookUuids)
  await handle
    .updateTable('book')
    .set({ ...values, serverUuid: null })
    .where('uuid', 'in', bookUuids)
    .execute()
}

/** For downloaded books that their server no longer has. */
export async function markRemovedFromServer(
  bookUuids: readonly string[],
  serverName: string,
  transaction?: Kysely<Database>,
): Promise<void> {
  if (!bookUuids.length) return
  await inTransaction(transaction, (handle) =>
    leaveServer(handle, listed(bookUuids), {
      removedFromServerAt: new Date().toISOString(),
      removedFromServerName: serverName,
    }),
  )
  logger.warn(
    `[BookSync] kept ${bookUuids.length} downloaded book(s) removed from ${serverName} as Local Library: ${bookUuids.join(', ')}`,
  )
}

/** People, series and tags of a server go with it, but not those that other books still name. */
async function releaseNamed(handle: Kysely<Database>, serverUuid: string): Promise<void> {
  for (const [table, links] of [
    ['creator', 'book_to_creator'],
    ['series', 'book_to_series'],
    ['tag', 'book_to_tag'],
  ] as const)
    await sql`update ${sql.table(table)} set server_uuid = null
      where server_uuid = ${serverUuid} and uuid in (select ${sql.ref(`${table}_uuid`)} from ${sql.table(links)})`.execute(
      handle,
    )
}

/** Before the server itself is deleted. What is downloaded stays as books of this device; gives their uuids. */
export const deleteBooksFromServer = (
  serverUuid: string,
  transaction?: Kysely<Database>,
): Promise<string[]> =>
  inTransaction(transaction, async (handle) => {
    const kept = await handle
      .selectFrom('book')
      .select('uuid')
      .where('serverUuid', '=', serverUuid)
      .where(isDownloaded)
      .execute()
    await remove(
      handle,
      sql`(select uuid from book where server_uuid = ${serverUuid} and not ${isDownloaded})`,
    )
    await leaveServer(handle, sql`(select uuid from book where server_uuid = ${serverUuid})`)
    await releaseNamed(handle, serverUuid)
    return kept.map(({ uuid }) => uuid)
  })
