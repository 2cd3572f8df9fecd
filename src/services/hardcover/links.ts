import { compact, sortBy, uniq } from 'es-toolkit/array'
import { sql } from 'kysely'
import { normalizeAsin, parseIsbn13 } from '#app/database/books/identifiers.ts'
import { getBookMatchFields } from '#app/database/books/lookups.ts'
import { db } from '#app/database/handles.ts'
import { ownKeysOf } from '#app/database/links/book-keys.ts'
import type { TableRow } from '#app/database/schema.ts'
import { HARDCOVER } from '#app/features/reading-accounts/queries.ts'
import { finiteOrNull } from '#app/lib/json/finite-or-null.ts'
import { findUserBook } from './user-books.ts'

/** Links a book with one of the provider's books. Without `confirmedAt`, the user has rejected the match. */
export type BookProviderLink = TableRow<'bookProviderLink'>
type LinkFields = Pick<
  BookProviderLink,
  'bookKey' | 'providerBookId' | 'providerEditionId' | 'matchedBy' | 'title'
>

export async function getBookProviderLink(bookKey: string): Promise<BookProviderLink | null> {
  const link = await db
    .selectFrom('bookProviderLink')
    .selectAll()
    .where('bookKey', '=', bookKey)
    .executeTakeFirst()
  return link ?? null
}

/** Saves a confirmed match. The id of the user's entry is removed when the match changes to another book. */
export function upsertBookProviderLink({
  bookKey,
  providerBookId,
  providerEditionId,
  matchedBy,
  title,
}: LinkFields): Promise<BookProviderLink> {
  const now = Date.now()
  const match = { providerBookId, providerEditionId, matchedBy, title, confirmedAt: now, updatedAt: now }
  const keptForSameBook = (column: string) =>
    sql<string | null>`case when provider_book_id = ${providerBookId} then ${sql.ref(column)} end`
  return db
    .insertInto('bookProviderLink')
    .values({ bookKey, provider: HARDCOVER, createdAt: now, ...match })
    .onConflict((conflict) =>
      conflict.columns(['bookKey', 'provider']).doUpdateSet({
        ...match,
        providerUserBookId: keptForSameBook('provider_user_book_id'),
        providerUserBookOrigin: keptForSameBook('provider_user_book_origin'),
      }),
    )
    .returningAll()
    .executeTakeFirstOrThrow()
}

/**
 * Returns the user's entry for a matched book, if there is one. When the service has merged that book into another one,
 * the match follows the entry.
 */
export async function findLinkedUserBook(token: string, link: BookProviderLink) {
  const matchedId = Number(link.providerBookId)
  const found = await findUserBook(token, matchedId, finiteOrNull(link.providerUserBookId))
  const bookId = found.entry?.bookId ?? matchedId
  if (bookId !== matchedId)
    await db
      .updateTable('bookProviderLink')
      .set({ providerBookId: String(bookId), updatedAt: Date.now() })
      .where('providerBookId', '=', link.providerBookId)
      .execute()
  return { ...found, bookId }
}

/** Forgets the matches with a book that the provider has deleted, so that the copies are matched anew. */
export async function forgetMatches({ providerBookId }: BookProviderLink): Promise<void> {
  await db.deleteFrom('bookProviderLink').where('providerBookId', '=', providerBookId).execute()
}

/** Returns whether the book's entry in the user's account is known. The first sent change finds or creates it. */
export async function hasUserBook(bookKeys: readonly string[]): Promise<boolean> {
  const links = await Promise.all(bookKeys.map(getBookProviderLink))
  return links.some((link) => link?.providerUserBookId)
}

/** Stores the id of the user's entry, and whether this app created it: only such an entry may be deleted. */
export async function setBookProviderUserBookId(
  bookKey: string,
  userBookId: string | null,
  { created = false } = {},
): Promise<void> {
  const link = await getBookProviderLink(bookKey)
  const isOurs = created || (link?.providerUserBookId === userBookId && link.providerUserBookOrigin === 'app')
  const origin = isOurs ? 'app' : 'found'
  await db
    .updateTable('bookProviderLink')
    .set({
      providerUserBookId: userBookId,
      providerUserBookOrigin: userBookId === null ? null : origin,
      updatedAt: Date.now(),
    })
    .where('bookKey', '=', bookKey)
    .execute()
}

/** Ends the match of a book with these keys. Its rows stay: its identifiers don't bring the same match back. */
export async function rejectMatch(bookKeys: readonly string[]): Promise<void> {
  const noMatch = { confirmedAt: null, providerUserBookId: null, providerUserBookOrigin: null }
  await db
    .updateTable('bookProviderLink')
    .set({ ...noMatch, updatedAt: Date.now() })
    .where('bookKey', 'in', bookKeys)
    .execute()
}

export type Identifiers = { asins: string[]; isbns: string[] }
/**
 * A book with its linked copies. The first key is that of the requested book, if it has one. The keys include those of
 * copies that their server lacks for now, which would otherwise come back with an earlier match.
 */
export type MatchableEntry = Identifiers & { keys: [string, ...string[]]; title: string; authors: string[] }

/** Returns null when the book doesn't exist or is a podcast, or none of its copies has a reading key. */
export async function loadMatchableEntry(bookUuid: string): Promise<MatchableEntry | null> {
  const book = await getBookMatchFields(bookUuid)
  const podcast = db.selectFrom('podcast').select('bookUuid').where('bookUuid', '=', bookUuid)
  if (!book || (await podcast.executeTakeFirst())) return null
  const members = await db
    .selectFrom('bookEntryMember')
    .leftJoin('book', 'book.uuid', 'bookEntryMember.memberUuid')
    .select(['bookEntryMember.memberUuid', 'book.uuid', 'book.asin', 'book.isbn13'])
    .where('bookEntryMember.bookUuid', '=', bookUuid)
    .execute()
  const distinct = (read: (copy: { asin: string | null; isbn13: string | null }) => string | null) =>
    uniq(compact([book, ...members].map(read)))
  const copies = sortBy(members, [({ memberUuid }) => memberUuid !== bookUuid, ({ uuid }) => !uuid])
  const keys = await ownKeysOf(copies.map(({ memberUuid }) => memberUuid))
  const [firstKey, ...otherKeys] = uniq(copies.flatMap(({ memberUuid }) => keys.get(memberUuid) ?? []))
  if (!firstKey) return null
  return {
    keys: [firstKey, ...otherKeys],
    title: book.title,
    authors: book.authors.map(({ name }) => name),
    asins: distinct(({ asin }) => normalizeAsin(asin)),
    isbns: distinct(({ isbn13 }) => parseIsbn13(isbn13)),
  }
}
