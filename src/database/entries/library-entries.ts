import { type RawBuilder, type SqlBool, sql } from 'kysely'
import { LECTERN_CLOUD_ENABLED } from '#app/core/build-flags.ts'
import { bookQuery, withDecodedTitle } from '#app/database/books/book-query.ts'
import { bookIsShow } from '#app/database/books/serials.ts'
import { db } from '#app/database/handles.ts'
import { entryMemberUuids } from '#app/database/links/entry-members.ts'
import { linkingEnabled } from '#app/database/links/linking-mode.ts'
import { entryHasPosition, entryPositionTimestamp } from '#app/database/positions/entry-positions.ts'
import { LECTERN_CLOUD_SERVER_UUID } from '#app/database/servers/sources.ts'
import { valueList } from '#app/database/value-list.ts'
import { bookOrbitLibraryVisible } from './bookorbit-libraries.ts'
import { isUsable } from './copies.ts'
import { type EntryBook, entrySources } from './entry-books.ts'
import { podcastsShown } from './podcasts-mode.ts'

/*
 * The library is a list of entries: one for each book, however many linked copies it has. An entry has the uuid of its
 * primary copy.
 */

/** A book of the library as lists show it: without its description and manifests, completed from its copies. */
export type LibraryEntry = EntryBook

type LibraryBookOptions = {
  /** The name of the caller, for the statistics of statements. */
  reader?: string
  /** Includes shows while podcasts are switched off. */
  includeHiddenShows?: boolean
}

/** Whether the library shows the query's `book`, as an entry or among the copies of one. */
function isVisible(includeHiddenShows = false): RawBuilder<SqlBool> {
  const conditions = [
    // Single posts are part of the book of their campaign
    sql`(book.patreon_post_id is null or book.patreon_post_id glob 'campaign:*')`,
    isUsable('book'),
    sql`(${bookOrbitLibraryVisible('book')} or exists (
      select 1 from book copy where copy.uuid in ${entryMemberUuids()} and ${bookOrbitLibraryVisible('copy')}))`,
  ]
  if (!includeHiddenShows && !podcastsShown()) conditions.push(sql`${bookIsShow()} is not true`)
  if (!LECTERN_CLOUD_ENABLED) conditions.push(sql`book.server_uuid is not ${LECTERN_CLOUD_SERVER_UUID}`)
  return sql`(${sql.join(conditions, sql` and `)})`
}
/**
 * Whether the copy represents its entry. A group without a primary shows all its copies. Compares row numbers, which
 * are found twice as fast as uuids.
 */
const isEntry = (): RawBuilder<SqlBool> =>
  linkingEnabled()
    ? sql`(book.rowid in (
        select copy.rowid from book_link link join book_group own on own.uuid = link.group_uuid
          join book copy on copy.uuid = link.book_uuid
        where own.primary_book_uuid <> link.book_uuid)) is not true`
    : sql`true`

/** For reads that choose their own columns. */
export const libraryBooks = ({ includeHiddenShows }: Pick<LibraryBookOptions, 'includeHiddenShows'> = {}) =>
  db.selectFrom('book').where(isVisible(includeHiddenShows))
export const libraryEntries = () => libraryBooks().where(isEntry())

/** Every copy is a row of its own. */
export const libraryBookQuery = ({ reader, includeHiddenShows }: LibraryBookOptions = {}) =>
  bookQuery({ light: true, donorFill: true, reader })
    .select(entrySources().as('sources'))
    .where(isVisible(includeHiddenShows))
export const libraryEntryQuery = (reader?: string) => libraryBookQuery({ reader }).where(isEntry())

/** Returns the books in the given order, without those that the library doesn't show. */
export async function getBooksByUuids(
  uuids: readonly string[],
  { reader = 'getBooksByUuids', includeHiddenShows }: LibraryBookOptions = {},
): Promise<LibraryEntry[]> {
  if (!uuids.length) return []
  const rows = await libraryBookQuery({ reader, includeHiddenShows })
    .where('book.uuid', 'in', valueList(uuids))
    .execute()
  const books = new Map(rows.map((row) => [row.uuid, withDecodedTitle(row)]))
  return uuids.flatMap((uuid) => books.get(uuid) ?? [])
}

export async function getLibraryBooks(): Promise<LibraryEntry[]> {
  const rows = await libraryEntryQuery('getLibraryBooks').execute()
  return rows.map(withDecodedTitle)
}

/** The books that were read or heard last, newest first. */
export async function getRecentlyEngagedBooks(limit = 20): Promise<LibraryEntry[]> {
  // The uuids are sorted first: sorting whole rows costs as much as reading them all
  const latest = libraryEntries()
    .select('book.uuid')
    .where(entryHasPosition())
    .orderBy(entryPositionTimestamp(), 'desc')
    .limit(sql.lit(limit))
  const rows = await libraryEntryQuery('getRecentlyEngagedBooks')
    .where('book.uuid', 'in', latest)
    .orderBy(entryPositionTimestamp(), 'desc')
    .execute()
  return rows.map(withDecodedTitle)
}
