import { type Kysely, type RawBuilder, sql } from 'kysely'
import type { Database } from '#app/database/schema.ts'
import { isRealPosition } from './entry-positions.ts'

/*
 * The place in a book outlives the book: whoever deletes it, or the server it came from, and gets it back later goes on
 * where they were. Until then it waits under what the book is known by where it comes from. The status and the times of
 * reading stay where they are, and the place tells whose they were.
 */

/** The id that its source gave a book. Of a server it means nothing on another one. */
const keyOfBook = sql`(coalesce((select base_url || ' ' from server where uuid = book.server_uuid), '')
  || coalesce(book.server_book_uuid, book.opds_entry_id, book.local_content_key))`

/** Before books are deleted or leave their server. */
export async function keepPlaces(handle: Kysely<Database>, bookUuids: RawBuilder<string>): Promise<void> {
  // a book that has left its server keeps the key that it had there
  await sql`insert into position_seed (book_uuid, locator, settled_at, from_book_uuid, confidence)
    select coalesce(kept.book_uuid, ${keyOfBook}), coalesce(position.settled_locator, position.locator),
      coalesce(position.settled_at, position.timestamp), book.uuid, 'exact'
    from position join book on book.uuid = position.book_uuid
      left join position_seed kept on kept.from_book_uuid = book.uuid and book.server_uuid is null
        and kept.book_uuid like '% %'
    where book.uuid in ${bookUuids} and ${keyOfBook} is not null and ${isRealPosition}
    on conflict (book_uuid) do update set locator = excluded.locator, settled_at = excluded.settled_at,
      from_book_uuid = excluded.from_book_uuid where excluded.settled_at >= settled_at`.execute(handle)
}

/** After books were added, in the same transaction. Those that have a place keep it. */
export async function bringBackPlaces(
  handle: Kysely<Database>,
  bookUuids: RawBuilder<string>,
): Promise<void> {
  await sql`insert into position (uuid, book_uuid, locator, timestamp, settled_locator, settled_at)
    select book.uuid, book.uuid, locator, settled_at, locator, settled_at
    from book join position_seed on position_seed.book_uuid = ${keyOfBook}
    where book.uuid in ${bookUuids}
    on conflict do nothing`.execute(handle)
  const back = sql`(select book.uuid as book, from_book_uuid as before
    from book join position_seed on position_seed.book_uuid = ${keyOfBook}
    where book.uuid in ${bookUuids} and from_book_uuid not in (select uuid from book))`
  await sql`update reading_session set book_uuid = book from ${back} where book_uuid = before`.execute(handle)
  // what its reader chose counts more than what its source says
  await sql`insert into book_to_status (uuid, book_uuid, status_uuid, dirty)
    select lower(hex(randomblob(16))), book, status_uuid, dirty from ${back} join book_to_status on book_uuid = before
    where true on conflict (book_uuid) do update set status_uuid = excluded.status_uuid, dirty = excluded.dirty
    where excluded.dirty = 'true'`.execute(handle)
  await sql`delete from position_seed where book_uuid in (
    select ${keyOfBook} from book where uuid in ${bookUuids})`.execute(handle)
}
