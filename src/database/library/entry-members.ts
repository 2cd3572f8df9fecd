import type { Kysely } from 'kysely'
import { db } from '../handles.ts'
import { linkingEnabled } from '../linking-mode.ts'
import type { Database } from '../schema.ts'

/** The copies that make up a book's entry: the book itself, and while linking is on those linked with it. */
export async function entryMemberUuidsOf(bookUuid: string, handle: Kysely<Database> = db): Promise<string[]> {
  if (!linkingEnabled()) return [bookUuid]
  const members = await handle
    .selectFrom('bookEntryMember')
    .select('memberUuid')
    .where('bookUuid', '=', bookUuid)
    .execute()
  const uuids = members.map(({ memberUuid }) => memberUuid)
  return uuids.includes(bookUuid) ? uuids : [bookUuid, ...uuids]
}
