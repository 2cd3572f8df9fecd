import { type Kysely, type RawBuilder, sql } from 'kysely'
import { linkingEnabled } from './linking-mode.ts'
import type { Database } from '#app/database/schema.ts'
import { isRealPosition } from '#app/database/positions/entry-positions.ts'

/* What the reader made of a book may belong to the one copy that is deleted. This moves it to the other copies. */

const formats = sql`(select book_uuid, 'ebook' as format from ebook union all select book_uuid, 'audiobook' from audiobook
  union all select book_uuid, 'readaloud' from readaloud)`
const shareFormat = sql`exists (select format from ${formats} where book_uuid = gone
  intersect select format from ${formats} where book_uuid = heir)`

const rankOf = (statusUuid: RawBuilder<unknown>) =>
  sql`(select iif(name = 'Completed', 2, name = 'Reading') from status where uuid = ${statusUuid})`

/** Call this before the books are deleted, in the same transaction. */
export async function leaveToCopies(handle: Kysely<Database>, bookUuids: RawBuilder<string>): Promise<void> {
  if (!linkingEnabled()) return
  const heirs = sql`(select own.book_uuid as gone, link.book_uuid as heir
    from book_link own join book_link link on link.group_uuid = own.group_uuid join book on book.uuid = link.book_uuid
    where own.book_uuid in ${bookUuids} and link.book_uuid not in ${bookUuids})`
  await leaveToHeirs(handle, heirs)
}

/** The same for books that turned out to be another one, linked or not. */
export const leaveToBook = (
  handle: Kysely<Database>,
  bookUuids: RawBuilder<string>,
  heirUuid: string,
): Promise<void> =>
  leaveToHeirs(handle, sql`(select uuid as gone, ${heirUuid} as heir from book where uuid in ${bookUuids})`)

/** `heirs` are pairs of books. */
async function leaveToHeirs(handle: Kysely<Database>, heirs: RawBuilder<unknown>): Promise<void> {
  // one copy is enough for a list, and where one is on it already the row goes with its book
  await sql`update or ignore book_to_list as entry set book_uuid = (
      select heir from ${heirs} where gone = entry.book_uuid
      order by heir in (select book_uuid from book_to_list where list_uuid = entry.list_uuid) desc, heir limit 1)
    where book_uuid in (select gone from ${heirs})`.execute(handle)

  // a server's copy has the tags that the server gives it
  const isOfServer = sql`(select uuid from book where server_uuid is not null)`
  await sql`insert or ignore into book_to_tag (uuid, book_uuid, tag_uuid)
    select lower(hex(randomblob(16))), heir, tag_uuid from ${heirs} join book_to_tag on book_to_tag.book_uuid = gone
    where gone not in ${isOfServer} and heir not in ${isOfServer}`.execute(handle)

  // a mark in the text is of no use to a copy that has only audio, and the other way round
  const canShowMark = sql`exists (select 1 from ${formats} where book_uuid = heir and format in ('readaloud',
    iif(json_valid(own.locator) and own.locator ->> 'type' like 'audio/%', 'audiobook', 'ebook')))`
  for (const [table, fits] of [
    ['highlight', canShowMark],
    ['bookmark', canShowMark],
    ['book_preferences', sql`true`],
    ['reading_session', sql`true`],
  ] as const)
    await sql`update or ignore ${sql.table(table)} as own set book_uuid = (
        select heir from ${heirs} where gone = own.book_uuid and ${fits} order by ${shareFormat} desc, heir limit 1)
      where book_uuid in (select gone from ${heirs} where ${fits})`.execute(handle)

  // the entry has the status of the copy that came furthest
  await sql`insert into book_to_status (uuid, book_uuid, status_uuid, dirty)
    select lower(hex(randomblob(16))), heir, status_uuid, dirty
    from ${heirs} join book_to_status on book_to_status.book_uuid = gone
    where ${rankOf(sql`status_uuid`)} > 0
    on conflict (book_uuid) do update set status_uuid = excluded.status_uuid, dirty = excluded.dirty
    where ${rankOf(sql`excluded.status_uuid`)} > ${rankOf(sql`book_to_status.status_uuid`)}`.execute(handle)

  // a place means something only in files of the same kind, and copies that were read have their own
  await sql`insert into position (uuid, book_uuid, locator, timestamp, settled_locator, settled_at)
    select lower(hex(randomblob(16))), heir, locator, timestamp, settled_locator, settled_at
    from ${heirs} join position on position.book_uuid = gone
    where ${isRealPosition} and ${shareFormat} order by coalesce(settled_at, timestamp) desc
    on conflict (book_uuid) do update set locator = excluded.locator, timestamp = excluded.timestamp,
      settled_locator = excluded.settled_locator, settled_at = excluded.settled_at
    where not ${isRealPosition}`.execute(handle)
}
