import { partition } from 'es-toolkit/array'
import { type Kysely, sql } from 'kysely'
import type { Database } from '#app/database/schema.ts'
import { valueList } from '#app/database/value-list.ts'
import { ownKeysOf } from './book-keys.ts'

/**
 * Linked copies are finished together. Call this when they no longer count as one book: auto-delete then keeps their
 * files that no server can send again.
 */
export async function keepFinishedImports(handle: Kysely<Database>, bookUuids: readonly string[]) {
  await handle
    .updateTable('bookToStatus')
    .set({ ownStatusUuid: null })
    .where('ownStatusUuid', 'is not', null)
    .where('bookUuid', 'in', valueList(bookUuids))
    .where('bookUuid', 'in', handle.selectFrom('book').select('uuid').where('serverUuid', 'is', null))
    .execute()
}

/** How the user chose a match. All other matches were found by identifiers or the title. */
const CHOSEN = ['search', 'manual']

/**
 * Call this when `leavingUuids` turn out to be another book than the other members. Linked copies share their match with a
 * reading account's book: the one that the user chose stays with the book that had it first, and an automatic one is
 * looked for again.
 */
export async function partCopies(
  transaction: Kysely<Database>,
  leavingUuids: readonly string[],
  memberUuids: readonly string[],
): Promise<void> {
  // The one that was finished may be among those that leave, or among the others
  await keepFinishedImports(transaction, memberUuids)
  const keys = await ownKeysOf(memberUuids, transaction)
  const leavingKeys = new Set(leavingUuids.flatMap((uuid) => keys.get(uuid) ?? []))
  if (!leavingKeys.size) return
  const links = await transaction
    .selectFrom('bookProviderLink')
    .select(['bookKey', 'provider', 'providerBookId', 'matchedBy'])
    .where('bookKey', 'in', valueList([...keys.values()]))
    .where('confirmedAt', 'is not', null)
    .orderBy('createdAt')
    .orderBy(sql`rowid`)
    .execute()
  const matches = Map.groupBy(links, ({ provider, providerBookId }) => `${provider} ${providerBookId}`)
  for (const shared of matches.values()) {
    const [leaving, staying] = partition(shared, ({ bookKey }) => leavingKeys.has(bookKey))
    if (!leaving.length || !staying.length) continue
    const chosen = shared.find(({ matchedBy }) => CHOSEN.includes(matchedBy))
    const wrong = chosen ? (leaving.includes(chosen) ? staying : leaving) : shared
    await transaction
      .deleteFrom('bookProviderLink')
      .where('provider', '=', shared[0]!.provider)
      .where('bookKey', 'in', valueList(wrong.map(({ bookKey }) => bookKey)))
      .execute()
  }
}
