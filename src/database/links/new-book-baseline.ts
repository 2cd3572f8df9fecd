import { type RawBuilder, sql } from 'kysely'
import { db } from '#app/database/handles.ts'
import { insertRows, orSkip } from '#app/database/insert-rows.ts'
import { valueList } from '#app/database/value-list.ts'
import { type BookKey, ownKeySql } from './book-keys.ts'

/* The keys that new-book notifications have already looked at, so that no book is announced twice. */

/** With a key for the server itself: another account there can have all of its books, under the same keys. */
async function seed(ofServer: RawBuilder<unknown>): Promise<void> {
  for (const key of [sql`server_uuid || '/'`, ownKeySql])
    await sql`insert into notification_state (book_key, server_uuid)
      select ${key}, server_uuid from book where ${ofServer} and ${key} is not null
        and ${key} not in (select book_key from notification_state)
      order by rowid ${orSkip}`.execute(db)
}
/**
 * Records the keyed books of all servers as seen. One that is being synced for the first time gets its baseline
 * afterwards: with a part of its books, the others would count as new.
 */
export async function seedBaselineAllBooks(): Promise<void> {
  await seed(sql`server_uuid in (select server_uuid from notification_state)`)
}
/** Records the keyed books of one server as seen. */
export async function seedBaseline(serverUuid: string): Promise<void> {
  await seed(sql`server_uuid = ${serverUuid}`)
}

export async function hasSeededServer(serverUuid: string): Promise<boolean> {
  const row = await db
    .selectFrom('notificationState')
    .select('serverUuid')
    .where('serverUuid', '=', serverUuid)
    .limit(1)
    .executeTakeFirst()
  return row !== undefined
}

/** Records the keys not seen before and returns exactly those. Of two racing callers only one gets a key. */
export async function claimNewBookKeys(
  entries: readonly { bookKey: BookKey; serverUuid: string | null }[],
): Promise<Set<BookKey>> {
  if (!entries.length) return new Set()
  return db.transaction().execute(async (transaction) => {
    const rows = await transaction
      .selectFrom('notificationState')
      .select('bookKey')
      .where('bookKey', 'in', valueList(entries.map(({ bookKey }) => bookKey)))
      .execute()
    const seen = new Set(rows.map(({ bookKey }) => bookKey))
    const fresh = entries
      .filter(({ bookKey }) => !seen.has(bookKey))
      .map(({ bookKey, serverUuid }) => ({ bookKey, serverUuid }))
    await insertRows(transaction, 'notificationState', fresh, orSkip)
    return new Set(fresh.map(({ bookKey }) => bookKey))
  })
}
