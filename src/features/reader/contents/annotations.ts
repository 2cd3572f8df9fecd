import { type Kysely, sql } from 'kysely'
import { insertIfParentsExist, logSkippedWrite, wroteRow } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'
import type { Database, NewTableRow, TableRow } from '#app/database/schema.ts'
import { valueList } from '#app/database/value-list.ts'
import { areTwins, withoutTwins } from './mark-rules.ts'

/** Bookmarks and highlights. */
export type Bookmark = TableRow<'bookmark'>
export type Highlight = TableRow<'highlight'>

/** Creates nothing, without an error, for a book that has been deleted. */
async function create<Table extends 'bookmark' | 'highlight'>(
  operation: string,
  table: Table,
  row: NewTableRow<Table> & { bookUuid: string },
  handle: Kysely<Database> = db,
): Promise<void> {
  const parents = [{ table: 'book', uuid: row.bookUuid }] as const
  if (!wroteRow(await insertIfParentsExist(handle, table, row, parents).executeTakeFirstOrThrow()))
    logSkippedWrite(operation, 'book')
}

const ofEntry = async (bookUuid: string) => valueList(await entryMemberUuidsOf(bookUuid))

/** Returns these marks, and the same ones in linked copies, which would otherwise take their places. */
export async function listWithTwins(
  table: 'bookmark' | 'highlight',
  uuids: readonly string[],
): Promise<{ uuid: string; bookUuid: string }[]> {
  const marks = await db.selectFrom(table).selectAll().where('uuid', 'in', valueList(uuids)).execute()
  const copies = await entryMemberUuidsOf(marks.map(({ bookUuid }) => bookUuid))
  const rows = await db.selectFrom(table).selectAll().where('bookUuid', 'in', valueList(copies)).execute()
  return rows.filter((row) => marks.some((mark) => mark.uuid === row.uuid || areTwins(mark, row)))
}

/** Returns whether a book has text, and so can show marks in the text of its linked copies. */
export async function hasText(bookUuid: string): Promise<boolean> {
  const ofBook = (table: 'ebook' | 'readaloud') =>
    db.selectFrom(table).select('bookUuid').where('bookUuid', '=', bookUuid)
  return (await ofBook('ebook').unionAll(ofBook('readaloud')).executeTakeFirst()) !== undefined
}

/**
 * Returns the bookmarks of all copies of a book. One that several copies have is returned once, as the book's own if it
 * has it.
 */
export async function getEntryBookmarks(bookUuid: string): Promise<Bookmark[]> {
  const copies = await ofEntry(bookUuid)
  const rows = await db.selectFrom('bookmark').selectAll().where('bookUuid', 'in', copies).execute()
  return withoutTwins(rows, bookUuid)
}
export const createBookmark = (bookmark: NewTableRow<'bookmark'>): Promise<void> =>
  create('createBookmark', 'bookmark', bookmark)
export async function deleteBookmarks(uuids: readonly string[]): Promise<void> {
  await db.deleteFrom('bookmark').where('uuid', 'in', uuids).execute()
}

/** The same for highlights. */
export async function getEntryHighlights(bookUuid: string): Promise<Highlight[]> {
  const copies = await ofEntry(bookUuid)
  const rows = await db.selectFrom('highlight').selectAll().where('bookUuid', 'in', copies).execute()
  return withoutTwins(rows, bookUuid)
}
/** Of this copy alone. */
export const getBookHighlights = (bookUuid: string): Promise<Highlight[]> =>
  db.selectFrom('highlight').selectAll().where('bookUuid', '=', bookUuid).execute()
/** Of the whole library, newest first. */
export const listRecentHighlights = (limit: number): Promise<Highlight[]> =>
  db
    .selectFrom('highlight')
    .selectAll()
    // Those of a book that left its server wait for it
    .where('bookUuid', 'in', db.selectFrom('book').select('uuid'))
    .orderBy('createdAt', 'desc')
    .orderBy(sql`rowid`, 'desc')
    .limit(limit)
    .execute()
export const createHighlight = (
  highlight: NewTableRow<'highlight'>,
  handle?: Kysely<Database>,
): Promise<void> => create('createHighlight', 'highlight', highlight, handle)
export async function updateHighlight(uuid: string, values: { color: string }): Promise<void> {
  await db.updateTable('highlight').set(values).where('uuid', '=', uuid).execute()
}
export async function deleteHighlight(uuid: string): Promise<void> {
  await db.deleteFrom('highlight').where('uuid', '=', uuid).execute()
}
