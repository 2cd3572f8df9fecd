import { sql } from 'kysely'
import { BOOK_FORMATS } from '#app/database/book-formats.ts'
import { isDownloaded } from '#app/database/entries/bookorbit-libraries.ts'
import { db } from '#app/database/handles.ts'
import { formerServerSql } from '#app/database/links/book-keys.ts'
import { entryMemberUuids } from '#app/database/links/entry-members.ts'
import { readRow } from '#app/database/read-row.ts'
import { removed } from '#app/database/servers/server-identity.ts'
import { valueList } from '#app/database/value-list.ts'
import { type BookOrbitBook, parseBook } from '#app/services/bookorbit/records.ts'

export type OrbitCopy = { serverUuid: string; remoteId: number }

/** Returns the server and the remote id of a local book, or null for a book of another source. */
export async function findOrbitCopy(bookUuid: string): Promise<OrbitCopy | null> {
  const row = await db
    .selectFrom('book')
    .innerJoin('server', 'server.uuid', 'book.serverUuid')
    .select(['server.uuid as serverUuid', 'book.opdsEntryId'])
    .where('book.uuid', '=', bookUuid)
    .where('server.provider', '=', 'bookorbit_manual')
    .executeTakeFirst()
  return row?.opdsEntryId ? { serverUuid: row.serverUuid, remoteId: Number(row.opdsEntryId) } : null
}

/**
 * Does the same for a downloaded book that stayed when it left its server, or the server was removed. The returned uuid is
 * the one under which its highlights wait.
 */
export async function findFormerOrbitCopy(bookUuid: string): Promise<OrbitCopy | null> {
  const book = await db
    .selectFrom('book')
    .select(['opdsEntryId', formerServerSql.as('server')])
    .where('uuid', '=', bookUuid)
    .where('serverUuid', 'is', null)
    .executeTakeFirst()
  if (!book?.server || !book.opdsEntryId) return null
  const remoteId = Number(book.opdsEntryId)
  const downloaded = await db
    .selectFrom('bookorbitState')
    .select('serverUuid')
    .where('serverUuid', 'in', [book.server, removed(book.server)])
    .where('bookId', '=', remoteId)
    .where('kind', 'like', 'download-file:%')
    .executeTakeFirst()
  return downloaded ? { ...downloaded, remoteId } : null
}

export async function localBookForRemote(serverUuid: string, remoteId: number): Promise<string | null> {
  const book = await readRow('book', { serverUuid, opdsEntryId: String(remoteId) }, 'uuid')
  return book?.uuid ?? null
}

/** Returns the ids of the books that the server has scanned anew since their records were cached. */
export async function rescannedIds(
  serverUuid: string,
  books: readonly BookOrbitBook[],
): Promise<Set<string>> {
  // With a plain join, SQLite goes through all known books, and through the given ones again for each
  const { rows } = await sql<{ id: number }>`select remote_id as id
    from json_each(${JSON.stringify(books)}) cross join bookorbit_book on server_uuid = ${serverUuid} and remote_id = value ->> 'id'
    where data ->> 'addedAt' <> value ->> 'addedAt'`.execute(db)
  return new Set(rows.map(({ id }) => String(id)))
}

/**
 * The catalogue has no cover versions: they come from the cached details. Otherwise each sync would bring back the cover
 * that a book had before, which is stored under the address without a version.
 */
export async function withKnownCovers(
  serverUuid: string,
  books: readonly BookOrbitBook[],
): Promise<BookOrbitBook[]> {
  // With another date, the id may have been given to another book
  const { rows } = await sql<{
    id: number
    version: string
  }>`select remote_id as id, data ->> 'coverVersion' as version
    from json_each(${JSON.stringify(books)}) join bookorbit_book on server_uuid = ${serverUuid} and remote_id = value ->> 'id'
    where data ->> 'addedAt' = value ->> 'addedAt' and version <> ''`.execute(db)
  const versions = new Map(rows.map(({ id, version }) => [id, version]))
  return books.map((book) => ({ ...book, coverVersion: book.coverVersion || (versions.get(book.id) ?? '') }))
}

/** Caches the server's records in one statement. Writes nothing when the server has been deleted. */
export async function rememberBookOrbitBooks(
  serverUuid: string,
  books: readonly BookOrbitBook[],
): Promise<void> {
  if (!books.length) return
  await sql`insert into bookorbit_book (server_uuid, remote_id, library_id, data)
    select ${serverUuid}, value ->> 'id', value ->> 'libraryId', value from json_each(${JSON.stringify(books)})
    where exists (select 1 from server where uuid = ${serverUuid})
    on conflict (server_uuid, remote_id) do update set library_id = excluded.library_id, data = excluded.data
    where data <> excluded.data`.execute(db)
}

export async function cachedBookOrbitBook(
  serverUuid: string,
  remoteId: number,
): Promise<BookOrbitBook | null> {
  const row = await readRow('bookorbitBook', { serverUuid, remoteId }, 'data')
  return row ? parseBook(row.data) : null
}

/**
 * Returns the books that a sync keeps although it doesn't list them: those of libraries that are off or removed, and
 * those with annotations, which would disappear with them. A linked copy of another source shows these, too: then the
 * book only stays if it is downloaded, as the entry would otherwise try to download it, and not that copy.
 */
export async function unlistedIdsToKeep(
  serverUuid: string,
): Promise<{ hidden: string[]; annotated: string[] }> {
  const { rows } = await sql<{ id: string; hidden: number; annotated: number }>`select opds_entry_id as id,
      exists (select 1 from bookorbit_annotation where book_uuid = book.uuid) and (${isDownloaded('book')}
        or not exists (select 1 from book copy
          where copy.uuid in ${entryMemberUuids()} and copy.server_uuid is not book.server_uuid)) as annotated,
      exists (
        select 1 from bookorbit_book known
        where known.server_uuid = book.server_uuid and known.remote_id = cast(book.opds_entry_id as integer)
          and cast(known.library_id as text) not in (
            select key from server_library where server_uuid = ${serverUuid} and enabled = 'true')) as hidden
    from book where server_uuid = ${serverUuid} and opds_entry_id <> '' and (annotated or hidden)`.execute(db)
  const idsOf = (reason: 'hidden' | 'annotated') => rows.filter((row) => row[reason]).map(({ id }) => id)
  return { hidden: idsOf('hidden'), annotated: idsOf('annotated') }
}

/**
 * Of the books that stay although a sync didn't list them, forgets the formats that aren't on this device but in a linked
 * copy: they would be requested from this server, and not from that copy. They return when it lists the book again.
 */
export async function leaveFormatsToCopies(serverUuid: string, unlisted: readonly string[]): Promise<void> {
  const stayed = sql`select uuid from book where server_uuid = ${serverUuid} and uuid in ${valueList(unlisted)}`
  for (const format of BOOK_FORMATS)
    await sql`delete from ${sql.table(format)} where download_status = 'NONE'
      ${format === 'readaloud' ? sql`and generated <> 'true'` : sql``}
      and book_uuid in (${stayed} and exists (select 1 from ${sql.table(format)} other
        where other.book_uuid <> book.uuid and other.book_uuid in ${entryMemberUuids()}))`.execute(db)
  // A book with the stamp of its last state isn't written again
  await sql`update book set server_updated_at = null where uuid in (${stayed})`.execute(db)
}
