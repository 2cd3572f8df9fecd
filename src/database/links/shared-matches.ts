import { type Kysely, sql } from 'kysely'
import type { Database } from '#app/database/schema.ts'
import { valueList } from '#app/database/value-list.ts'
import { ownKeysOf } from './book-keys.ts'

/** How the user chose a match. All other matches were found by identifiers or the title. */
const CHOSEN = ['search', 'manual']

/**
 * Linked copies share their match with a reading account's book. Call this when `bookUuid` turns out to be
 * another book than the others: the match that the user chose stays with the copy that had it first, and an automatic
 * one is looked for again.
 */
export async function partMatches(
  transaction: Kysely<Database>,
  bookUuid: string,
  memberUuids: readonly string[],
): Promise<void> {
  const keys = await ownKeysOf(memberUuids, transaction)
  const leavingKey = keys.get(bookUuid)
  if (!leavingKey) return
  const links = await transaction
    .selectFrom('bookProviderLink')
    .select(['bookKey', 'provider', 'providerBookId', 'matchedBy'])
    .where('bookKey', 'in', valueList([...keys.values()]))
    .where('confirmedAt', 'is not', null)
    .orderBy('createdAt')
    .orderBy(sql`rowid`)
    .execute()
  for (const own of links.filter(({ bookKey }) => bookKey === leavingKey)) {
    const shared = links.filter(
      ({ provider, providerBookId }) => provider === own.provider && providerBookId === own.providerBookId,
    )
    if (shared.length < 2) continue
    const chosen = shared.find(({ matchedBy }) => CHOSEN.includes(matchedBy))
    const wrong = shared.filter(({ bookKey }) => !chosen || (bookKey === leavingKey) !== (chosen === own))
    await transaction
      .deleteFrom('bookProviderLink')
      .where('provider', '=', own.provider)
      .where('bookKey', 'in', valueList(wrong.map(({ bookKey }) => bookKey)))
      .execute()
  }
}
