import { type Kysely, sql } from 'kysely'
import { db } from '#app/database/handles.ts'
import { insertRows, orSkip } from '#app/database/insert-rows.ts'
import { transactWithPreferences } from '#app/database/preferences.ts'
import type { Database } from '#app/database/schema.ts'
import { randomUUID } from '#app/platform/random.ts'
import { type BookKey, linkKeySql } from './book-keys.ts'
import { scheduleLinkPush, withTimes } from './link-outbox.ts'
import { splitVetoPairKey, type VetoPair, vetoPair, vetoPairKey } from './link-plans.ts'

export async function listVetoPairKeys(handle: Kysely<Database> = db): Promise<Set<string>> {
  const rows = await handle.selectFrom('bookLinkVeto').select(['bookKeyA', 'bookKeyB']).execute()
  return new Set(rows.map(({ bookKeyA, bookKeyB }) => vetoPairKey(bookKeyA, bookKeyB)))
}

/** A pair that has a veto already keeps it as it is. */
export function insertVetoes(
  handle: Kysely<Database>,
  pairs: readonly VetoPair[],
  reason: string,
): Promise<void> {
  const createdAt = new Date().toISOString()
  const rows = pairs.map(([bookKeyA, bookKeyB]) => ({
    uuid: randomUUID(),
    bookKeyA,
    bookKeyB,
    reason,
    createdAt,
  }))
  return insertRows(handle, 'bookLinkVeto', rows, orSkip)
}

export async function deleteVeto(handle: Kysely<Database>, [a, b]: VetoPair): Promise<void> {
  await handle.deleteFrom('bookLinkVeto').where('bookKeyA', '=', a).where('bookKeyB', '=', b).execute()
}

export async function vetoPairByKeys(bookKeyA: BookKey, bookKeyB: BookKey, reason: string): Promise<void> {
  await insertVetoes(db, [vetoPair(bookKeyA, bookKeyB)], reason)
  scheduleLinkPush()
}

/** Doesn't tell the cloud sync. */
export async function removeVetoByPairKey(pairKey: string): Promise<void> {
  const pair = splitVetoPairKey(pairKey)
  if (pair) await deleteVeto(db, pair)
}

/** Lets the matcher link the pair again, on all devices. */
export async function forgetVeto(pairKey: string): Promise<void> {
  const pair = splitVetoPairKey(pairKey)
  if (!pair) return
  await transactWithPreferences(async (transaction, changeAlong) => {
    await deleteVeto(transaction, pair)
    await changeAlong('icloudLinkVetoRemovals', withTimes([pairKey]))
  })
  scheduleLinkPush()
}

/** Call this after links were restored: their pairs may have been unlinked since the backup. */
export async function forgetVetoesOfLinked(): Promise<void> {
  const { rows } = await sql<{ a: BookKey; b: BookKey }>`
    with member as materialized (select group_uuid, coalesce(${linkKeySql}, book_link.book_key) as book_key
      from book_link left join book on book.uuid = book_uuid)
    select book_key_a as a, book_key_b as b from book_link_veto where exists (select 1 from member a
      join member b on b.group_uuid = a.group_uuid where a.book_key = book_key_a and b.book_key = book_key_b)`.execute(
    db,
  )
  for (const { a, b } of rows) await forgetVeto(vetoPairKey(a, b))
}
