import { sql } from 'kysely'
import { insertIfParentsExist, logSkippedWrite, wroteRow } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'
import type { NewTableRow, TableRow } from '#app/database/schema.ts'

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

export const getBookBookmarks = (bookUuid: string): Promise<Bookmark[]> =>
  db.selectFrom('bookmark').selectAll().where('bookUuid', '=', bookUuid).execute()
export const createBookmark = (bookmark: NewTableRow<'bookmark'>): Promise<void> =>
  create('createBookmark', 'bookmark', bookmark)
export async function deleteBookmarks(bookUuid: string, uuids: readonly string[]): Promise<void> {
  await db.deleteFrom('bookmark').where('bookUuid', '=', bookUuid).where('uuid', 'in', uuids).execute()
}

export async function getHighlight(uuid: string): Promise<Highlight | null> {
  return (await db.selectFrom('highlight').selectAll().where('uuid', '=', uuid).executeTakeFirst()) ?? null
}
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
