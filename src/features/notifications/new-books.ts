import { sql } from 'kysely'
import { logger } from '#app/core/logging/logger.ts'
import { hasFormatRow } from '#app/database/book-formats.ts'
import { decodeHtmlEntities } from '#app/database/books/text.ts'
import { libraryBooks } from '#app/database/entries/library-entries.ts'
import { db } from '#app/database/handles.ts'
import { record } from '#app/database/json-records.ts'
import { ownKeySql } from '#app/database/links/book-keys.ts'
import { entryDisplayTitle } from '#app/database/links/entry-name.ts'
import { claimNewBookKeys, hasSeededServer, seedBaseline } from '#app/database/links/new-book-baseline.ts'
import { getPreferences } from '#app/database/preferences.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { getServerDisplayName } from '#app/database/servers/provider-facts.ts'
import { getServer } from '#app/database/servers/servers.ts'
import { valueList } from '#app/database/value-list.ts'
import { booksWithDownload } from '#app/features/downloads/queries.ts'
import { creatorNames } from '#app/features/linking/matching/candidates.ts'
import { createSerializer } from '#app/lib/async/serialized.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { addToNotificationBatch, isNotificationBatchActive } from './batch.ts'
import { getSubscribedAuthorRules, getSubscribedServerRules } from './follows.ts'
import { hasNotificationPermission } from './local-notifications.ts'
import {
  type MemberVerdict,
  type NewBookCandidate,
  type NewBookWishes,
  pickNewEntries,
  selectMatchingBooks,
} from './new-book-rules.ts'
import { postAggregatedNewBooksNotification } from './posting.ts'

const isUnseen = sql<boolean>`(${ownKeySql} is not null
  and not exists (select 1 from notification_state where book_key = ${ownKeySql}))`
/** The user has borrowed or downloaded it from a catalog's page, or is having a readaloud made of it on the server. */
const isFromUser = sql`(book.uuid in (${booksWithDownload(sql`download_origin = 'manual'`)})
  or ifnull(book.server_book_uuid, '') in (select target_server_book_uuid from readaloud_create_job))`

const hasFormat = (format: BookFormat) => sql<boolean>`json(iif(${hasFormatRow(format)}, 'true', 'false'))`
const formats = record({
  ebook: hasFormat('ebook'),
  audiobook: hasFormat('audiobook'),
  readaloud: hasFormat('readaloud'),
})

async function readCandidates(serverUuid: string): Promise<NewBookCandidate[]> {
  const books = await db
    .selectFrom('book')
    .select([
      'uuid',
      entryDisplayTitle().as('title'),
      ownKeySql.as('bookKey'),
      creatorNames('aut').as('authorNames'),
      formats.as('formats'),
    ])
    .where('serverUuid', '=', serverUuid)
    .where(isUnseen)
    .execute()
  return books.flatMap(({ uuid, title, bookKey, ...book }) =>
    bookKey ? { ...book, bookKey, bookUuid: uuid, title: decodeHtmlEntities(title) } : [],
  )
}

/**
 * Checks which copies are new: those on a server with a baseline that were added at most a day before the candidate, and
 * that either haven't been seen or are nothing that the user follows there, such as an audiobook when only ebooks are
 * followed. How long ago that was doesn't matter, as the app may have been closed since.
 */
async function readMemberVerdicts(
  candidates: readonly NewBookCandidate[],
  wishesFor: (serverUuid: string | null) => NewBookWishes,
): Promise<MemberVerdict[]> {
  const isRecent = sql<number>`(datetime(book.created_at) >= datetime(candidate.created_at, '-1 day')
    and exists (select 1 from notification_state where server_uuid = book.server_uuid))`
  const members = await db
    .selectFrom('bookEntryMember as entry')
    .innerJoin('book', 'book.uuid', 'entry.memberUuid')
    .innerJoin('book as candidate', 'candidate.uuid', 'entry.bookUuid')
    .select(['entry.bookUuid as candidateUuid', 'entry.memberUuid', 'book.serverUuid'])
    .select([isRecent.as('isRecent'), isUnseen.as('isUnseen')])
    .select([creatorNames('aut').as('authorNames'), formats.as('formats')])
    .where('entry.bookUuid', 'in', valueList(candidates.map(({ bookUuid }) => bookUuid)))
    .execute()
  return members.map((copy) => ({
    ...copy,
    owned:
      !copy.isRecent ||
      (!copy.isUnseen && selectMatchingBooks([copy], wishesFor(copy.serverUuid)).length > 0),
  }))
}

async function evaluate(serverUuid: string): Promise<void> {
  if (!(await hasSeededServer(serverUuid))) {
    logger.info(`[notifications] seeding the baseline of first-seen server ${serverUuid}`)
    return seedBaseline(serverUuid)
  }
  const [{ notifications }, subscribedServers, subscribedAuthors] = await Promise.all([
    getPreferences(),
    getSubscribedServerRules(),
    getSubscribedAuthorRules(),
  ])
  const { anyNewBook } = notifications
  const serverFormat = subscribedServers.get(serverUuid)
  if (!anyNewBook && serverFormat === undefined && !subscribedAuthors.size) return
  if (!(await hasNotificationPermission())) return

  const server = await getServer(serverUuid)
  // A server that is off can be synced by hand. Its new books are announced once they are shown
  if (server?.enabled !== 'true') return

  const candidates = await readCandidates(serverUuid)
  if (!candidates.length) return

  const wishesFor = (uuid: string | null) => ({
    anyNewBook,
    serverFormat: subscribedServers.get(uuid ?? ''),
    subscribedAuthors,
  })
  const entries = pickNewEntries(candidates, await readMemberVerdicts(candidates, wishesFor))
  // If another call has claimed a key first, that call announces the book
  const claimed = await claimNewBookKeys(candidates.map(({ bookKey }) => ({ bookKey, serverUuid })))
  const matching = selectMatchingBooks(entries, wishesFor(serverUuid))
  // Not podcasts while these are hidden, for example
  const shown = await libraryBooks()
    .select('book.uuid')
    .where('book.uuid', 'in', valueList(matching.map(({ bookUuid }) => bookUuid)))
    .where(sql<boolean>`not ${isFromUser}`)
    .execute()
  const books = matching.filter(
    ({ bookKey, bookUuid }) => claimed.has(bookKey) && shown.some(({ uuid }) => uuid === bookUuid),
  )
  if (!books.length) return

  const serverName = getServerDisplayName(server)
  const group = { serverUuid, serverName, serverMatched: books.some((book) => book.serverMatched), books }
  const batched = isNotificationBatchActive()
  if (batched) addToNotificationBatch(group)
  else await postAggregatedNewBooksNotification([group])
  logger.info(
    `[notifications] ${books.length} new-book notification(s) for server ${serverUuid} (${batched ? 'batched' : 'posted'})`,
  )
}

/** Servers take turns, so that a book that arrives on two of them at once is known to the second. */
const inTurn = createSerializer()

/**
 * Announces the server's new books that match what the user follows, each at most once. Links must be up to date. Never
 * rejects.
 */
export const evaluateNewBookNotifications = (serverUuid: string): Promise<void> =>
  inTurn('all', () => evaluate(serverUuid)).catch((error: unknown) =>
    logger.error(
      `[notifications] evaluate failed for server ${serverUuid}: ${(error instanceof Error && error.stack) || errorText(error)}`,
    ),
  )
