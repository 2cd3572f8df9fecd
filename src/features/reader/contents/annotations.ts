import { sql } from 'kysely'
import { insertIfParentsExist, logSkippedWrite, wroteRow } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'
import type { NewTableRow, TableRow } from '#app/database/schema.ts'
import { valueList } from '#app/database/value-list.ts'

/** Bookmarks and highlights. */
export type Bookmark = TableRow<'bookmark'>
export type Highlight = TableRow<'highlight'>

/** Creates nothing, without an error, for a book that was deleted meanwhile. */
async function create<Table extends 'bookmark' | 'highlight'>(
  operation: string,
  table: Table,
  row: NewTableRow<Table> & { bookUuid: string },
): Promise<void> {
  const parents = [{ table: 'book', uuid: row.bookUuid }] as const
  if (!wroteRow(await insertIfParentsExist(db, table, row, parents).executeTakeFirstOrThrow()))
    logSkippedWrite(operation, 'book')
}

/**
 * Selects the marks of a book, and if it has text, also those in the text of its linked copies. Otherwise they would
 * seem lost as soon as the library shows the book through another copy.
 */
const isMarkOf = async (bookUuid: string) =>
  sql<boolean>`(book_uuid = ${bookUuid} or (book_uuid in ${valueList(await entryMemberUuidsOf(bookUuid))}
    and iif(json_valid(locator), locator ->> 'type', null) not like 'audio/%'
    and ${bookUuid} in (select book_uuid from ebook union all select book_uuid from readaloud)))`

export const getEntryBookmarks = async (bookUuid: string): Promise<Bookmark[]> =>
  db
    .selectFrom('bookmark')
    .selectAll()
    .where(await isMarkOf(bookUuid))
    .execute()
export const createBookmark = (bookmark: NewTableRow<'bookmark'>): Promise<void> =>
  create('createBookmark', 'bookmark', bookmark)
export async function deleteBookmarks(uuids: readonly string[]): Promise<void> {
  await db.deleteFrom('bookmark').where('uuid', 'in', uuids).execute()
}

export async function getHighlight(uuid: string): Promise<Highlight | null> {
  return (await db.selectFrom('highlight').selectAll().where('uuid', '=', uuid).executeTakeFirst()) ?? null
}
/** Of the words that two copies have highlighted, returns only the book's own highlight. */
export async function getEntryHighlights(bookUuid: string): Promise<Highlight[]> {
  const highlights = await db
    .selectFrom('highlight')
    .selectAll()
    .where(await isMarkOf(bookUuid))
    .execute()
  const isOwn = (highlight: Highlight) => highlight.bookUuid === bookUuid
  const own = new Set(highlights.filter(isOwn).map(({ locator }) => locator.text?.highlight))
  return highlights.filter((each) => isOwn(each) || !own.has(each.locator.text?.highlight))
}
/** Of this copy alone. */
export const getBookHighlights = (bookUuid: string): Promise<Highlight[]> =>
  db.selectFrom('highlight').selectAll().where('bookUuid', '=', bookUuid).execute()
/** Of the whole library, newest first. */
export const listRecentHighlights = (limit: number): Promise<Highlight[]> =>
  db
    .selectFrom('highlight')
    .selectAll()
    .orderBy('createdAt', 'desc')
    .orderBy(sql`rowid`, 'desc')
    .limit(limit)
    .execute()
export const createHighlight = (highlight: NewTableRow<'highlight'>): Promise<void> =>
  create('createHighlight', 'highlight', highlight)
export async function updateHighlight(uuid: string, values: { color: string }): Promise<void> {
  await db.updateTable('highlight').set(values).where('uuid', '=', uuid).execute()
}
export async function deleteHighlight(uuid: string): Promise<void> {
  await db.deleteFrom('highlight').where('uuid', '=', uuid).execute()
}
