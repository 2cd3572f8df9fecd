import { type Kysely, type RawBuilder, sql } from 'kysely'
import { db } from '../handles.ts'
import { linkingEnabled } from '../linking-mode.ts'
import type { Database, Flag, ServerProvider } from '../schema.ts'
import { listed } from '../value-list.ts'

/**
 * The copies that make up an entry: the book itself, and while linking is on those linked with it. For `in`, within a
 * query over `book`.
 */
export const entryMemberUuids = (): RawBuilder<string> =>
  linkingEnabled()
    ? sql`(select member_uuid from book_entry_member where book_uuid = book.uuid)`
    : sql`(select book.uuid)`

/** The same of one book, or of several together. Those asked for are among them even when they are gone. */
export async function entryMemberUuidsOf(
  bookUuids: string | readonly string[],
  handle: Kysely<Database> = db,
): Promise<string[]> {
  const asked = [bookUuids].flat()
  if (!linkingEnabled()) return asked
  const members = await handle
    .selectFrom('bookEntryMember')
    .select('memberUuid')
    .where('bookUuid', 'in', listed(asked))
    .execute()
  return [...new Set([...asked, ...members.map(({ memberUuid }) => memberUuid)])]
}

export type SourceServer = { serverUuid: string; provider: ServerProvider; enabled: Flag }

/** The servers behind these books and their copies, those switched off included. */
export async function listSourceServersForBooks(bookUuids: readonly string[]): Promise<SourceServer[]> {
  if (!bookUuids.length) return []
  const members = linkingEnabled()
    ? sql<string>`(select member_uuid from book_entry_member where book_uuid in ${listed(bookUuids)})`
    : listed(bookUuids)
  return db
    .selectFrom('book')
    .innerJoin('server', 'server.uuid', 'book.serverUuid')
    .select(['server.uuid as serverUuid', 'server.provider', 'server.enabled'])
    .distinct()
    .where('book.uuid', 'in', members)
    .execute()
}
