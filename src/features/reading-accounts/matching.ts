import { finiteOrNull } from '#app/lib/json/finite-or-null.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'
import {
  fetchBookSummary,
  type HardcoverBookSummary,
  type HardcoverCandidate,
  searchHardcoverBooks,
} from '#app/services/hardcover/catalog.ts'
import { HARDCOVER_SIGN_IN_TEXT, hardcoverErrorText } from '#app/services/hardcover/client.ts'
import {
  type BookProviderLink,
  loadMatchableEntry,
  type MatchableEntry,
  rejectMatch,
} from '#app/services/hardcover/links.ts'
import {
  confirmMatch,
  existingLink,
  type HardcoverMatchResult,
  type IdentifierMiss,
  matchEntry,
  matchEntryByIdentifiers,
  searchQueryFor,
} from '#app/services/hardcover/matcher.ts'
import { hardcoverAccessToken } from '#app/services/hardcover/sign-in.ts'
import { scheduleOutboxDrain } from './drain.ts'
import { NEEDS_MATCH, releaseBackoff, releaseHeldChanges, withdrawChanges } from './outbox.ts'
import { hardcoverAccount } from './queries.ts'

/* Finds and stores the Hardcover books of library books. A match applies to all linked copies. */

type CannotAsk = { kind: 'no-book-key' } | { kind: 'no-account' }
export type MatchOutcome = HardcoverMatchResult | CannotAsk
export type SearchOutcome =
  | { kind: 'candidates'; candidates: HardcoverCandidate[]; query: string }
  | CannotAsk
export type HardcoverMatchStatus =
  | { kind: 'matched'; title: string | null; matchedBy: string }
  | { kind: 'offline' }
  | IdentifierMiss
  | CannotAsk

const MISS_LIFE_MS = 24 * 3_600_000
/** Books that Hardcover didn't find, so that it is asked at most once a day about each. */
const misses = new Map<string, { at: number; outcome: IdentifierMiss }>()
const missKey = ({ keys, asins, isbns }: MatchableEntry) => [...keys, ...asins, ...isbns].join('|')

/** Returns the match of a book. Searches by identifiers only, not by title. */
export async function getMatchStatus(bookUuid: string): Promise<HardcoverMatchStatus> {
  const entry = await loadMatchableEntry(bookUuid)
  if (!entry) return { kind: 'no-book-key' }
  const miss = misses.get(missKey(entry))
  // The user may have matched the book by title, or another copy of it, since then
  if (miss && !hasPassed(MISS_LIFE_MS, miss.at) && !(await existingLink(entry.keys))) return miss.outcome
  const token = await hardcoverAccessToken().catch(() => null)
  if (!token) return { kind: 'no-account' }
  const outcome = await matchEntryByIdentifiers(token, entry).catch(() => null)
  if (!outcome) return { kind: 'offline' }
  if (outcome.kind !== 'matched') {
    misses.set(missKey(entry), { at: Date.now(), outcome })
    return outcome
  }
  misses.delete(missKey(entry))
  // A corrected number can have found it
  if (await releaseHeldChanges(bookUuid, NEEDS_MATCH)) scheduleOutboxDrain()
  return { kind: 'matched', title: outcome.link.title, matchedBy: outcome.link.matchedBy }
}

export async function getBookSummary(bookId: number | string): Promise<HardcoverBookSummary | null> {
  const id = finiteOrNull(bookId)
  if (id === null) return null
  const token = await hardcoverAccessToken()
  return token ? fetchBookSummary(token, id).catch(() => null) : null
}

/** Rejects with a message for the user. */
async function askAboutBook<Outcome>(
  bookUuid: string,
  ask: (token: string, entry: MatchableEntry) => Promise<Outcome>,
): Promise<Outcome | CannotAsk> {
  try {
    const entry = await loadMatchableEntry(bookUuid)
    if (!entry) return { kind: 'no-book-key' }
    const token = await hardcoverAccessToken()
    if (token) return await ask(token, entry)
    if (await hardcoverAccount()) throw new Error(HARDCOVER_SIGN_IN_TEXT)
    return { kind: 'no-account' }
  } catch (error) {
    throw new Error(hardcoverErrorText(error), { cause: error })
  }
}

export const matchBook = (bookUuid: string): Promise<MatchOutcome> =>
  askAboutBook(bookUuid, async (token, entry) => {
    const outcome = await matchEntry(token, entry)
    if (outcome.kind === 'matched') await releaseHeldChanges(bookUuid, NEEDS_MATCH)
    return outcome
  })

export const searchBookMatches = (bookUuid: string): Promise<SearchOutcome> =>
  askAboutBook(bookUuid, async (token, entry) => {
    const query = searchQueryFor(entry)
    return { kind: 'candidates' as const, candidates: await searchHardcoverBooks(token, query), query }
  })

export async function confirmBookMatch(
  bookUuid: string,
  candidate: HardcoverCandidate,
): Promise<BookProviderLink | null> {
  const entry = await loadMatchableEntry(bookUuid)
  if (!entry) return null
  const link = await confirmMatch(entry.keys, candidate)
  await releaseHeldChanges(bookUuid, NEEDS_MATCH)
  // They may have been refused for the former match
  await releaseBackoff(entry.keys)
  misses.delete(missKey(entry))
  return link
}

export async function clearBookMatch(bookUuid: string): Promise<string | null> {
  const entry = await loadMatchableEntry(bookUuid)
  if (!entry) return null
  await rejectMatch(entry.keys)
  await withdrawChanges(bookUuid, NEEDS_MATCH)
  misses.delete(missKey(entry))
  return entry.keys[0]
}
