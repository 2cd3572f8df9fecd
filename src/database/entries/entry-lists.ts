/*
 * Reads the books of the library for particular purposes, such as lists, statuses, serials,
 * podcasts and narrations. Most functions narrow `libraryEntryQuery`, which gives one row for each
 * visible entry, so linked copies don't appear twice. Narrations and annotations belong to single
 * copies and are read from queries that keep every copy. Titles are decoded after the read, and
 * each query carries its caller's name for the statistics of statements.
 */
import { type RawBuilder, type SqlBool, sql } from 'kysely'
import { bookQuery, withDecodedTitle } from '#app/database/books/book-query.ts'
import { bookIsHiddenFreePatreon, bookIsSerial } from '#app/database/books/serials.ts'
import { columns, record } from '#app/database/json-records.ts'
import { hasMemberIn } from '#app/database/links/entry-members.ts'
import { entryDisplayTitle } from '#app/database/links/entry-name.ts'
import { entryPositionTimestamp } from '#app/database/positions/entry-positions.ts'
import type { TableRow } from '#app/database/schema.ts'
import { getBooksByUuids, type LibraryEntry, libraryBookQuery, libraryEntryQuery } from './library-entries.ts'
import { hasStatus } from './library-filter.ts'
import { getLibraryBookIndex } from './library-index.ts'

const entriesWhere = async (reader: string, condition: RawBuilder<SqlBool>): Promise<LibraryEntry[]> =>
  (await libraryEntryQuery(reader).where(condition).execute()).map(withDecodedTitle)

/**
 * One copy on a list is enough, and the entry is returned once however many of its copies are on
 * lists.
 */
export const getBooksInAnyList = () =>
  entriesWhere('getBooksInAnyList', hasMemberIn(sql`(select book_uuid from book_to_list)`))
/**
 * For "Reading", this includes entries with another copy that is "Completed", which the library's
 * own "reading" filter leaves out.
 */
export const getBooksWithStatus = (name: string) => entriesWhere('getBooksWithStatus', hasStatus(name))

/** In the list's own order. */
export async function getBooksOnList(listUuid: string): Promise<LibraryEntry[]> {
  // The index supplies the order and the second read the rows. That read selects with `in`, which
  // promises no order, so `getBooksByUuids` puts the rows back in the order of these uuids.
  const index = await getLibraryBookIndex({ relation: { kind: 'list', uuid: listUuid } })
  return getBooksByUuids(
    index.map(({ uuid }) => uuid),
    { reader: 'getBooksOnList' },
  )
}

/** Sorts books that are being read first, then those with new chapters. */
export async function getSerialBooks(): Promise<LibraryEntry[]> {
  // SQLite puts nulls last in a descending order, so serials without a reading time follow the
  // others. Among those, the time of the ebook decides, then that of the book.
  const serials = await libraryEntryQuery('getSerialBooks')
    .where(bookIsSerial())
    .where(sql<SqlBool>`not ${bookIsHiddenFreePatreon()}`)
    .orderBy(entryPositionTimestamp(), 'desc')
    .orderBy(sql`(select updated_at from ebook where book_uuid = book.uuid)`, 'desc')
    .orderBy('book.createdAt', 'desc')
    .execute()
  return serials.map(withDecodedTitle)
}
export async function getPodcastBooks(): Promise<LibraryEntry[]> {
  // The join drops whatever has no podcast row under the entry's own uuid.
  const shows = await libraryEntryQuery('getPodcastBooks')
    .innerJoin('podcast as show', 'show.bookUuid', 'book.uuid')
    .orderBy('show.latestPublishedAt', 'desc')
    .orderBy('show.addedAt', 'desc')
    .execute()
  return shows.map(withDecodedTitle)
}

/** The marks of all books, by book. They have no index, so a look for each book would read all of them each time. */
const marks = <Mark extends 'bookmark' | 'highlight', Column extends keyof TableRow<Mark> & string>(
  table: Mark,
  names: readonly Column[],
) =>
  sql<{ bookUuid: string; marks: Pick<TableRow<Mark>, Column>[] }>`(
    select book_uuid, json_group_array(${record(columns(table, names))}) as marks from ${sql.table(table)}
    group by book_uuid)`

/**
 * Returns every book with its bookmarks and highlights. Without manifests, which would need too much memory for a whole
 * library.
 */
export async function getBooksWithAnnotations() {
  // Each joined table is already grouped to one row for a book. Joined ungrouped, 2 bookmarks and
  // 3 highlights would give 6 rows. No visibility condition applies here, so books that the
  // library hides are returned too.
  const books = await bookQuery({ light: true, reader: 'getBooksWithAnnotations' })
    .leftJoin(marks('bookmark', ['uuid', 'locator']).as('bookmarked'), 'bookmarked.bookUuid', 'book.uuid')
    .leftJoin(
      marks('highlight', ['uuid', 'locator', 'color']).as('highlighted'),
      'highlighted.bookUuid',
      'book.uuid',
    )
    .select(['bookmarked.marks as bookmarks', 'highlighted.marks as highlights'])
    .execute()
  return books.map(({ bookmarks, highlights, ...book }) => ({
    ...withDecodedTitle(book),
    bookmarks: bookmarks ?? [],
    highlights: highlights ?? [],
  }))
}

/** Every copy for which a narration is being made, or was. */
export async function getNarrationJobBooks(): Promise<LibraryEntry[]> {
  const books = await libraryBookQuery({ reader: 'getNarrationJobBooks' })
    .select(entryDisplayTitle().as('entryTitle'))
    .where(sql<SqlBool>`book.uuid in (select book_uuid from narration_job)`)
    .execute()
  // The entry's name replaces the copy's own title before decoding, since it can contain entities
  // as well.
  return books.map(({ entryTitle: title, ...book }) => withDecodedTitle({ ...book, title }))
}
