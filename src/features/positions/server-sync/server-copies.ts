import { TimeoutError } from 'es-toolkit/error'
import { type memoize, noop } from 'es-toolkit/function'
import { withTimeout } from 'es-toolkit/promise'
import { logger } from '#app/core/logging/logger.ts'
import type { BookRow, getBookRow } from '#app/database/books/book-query.ts'
import { getBookServerFields } from '#app/database/books/lookups.ts'
import { getPositionsForBooks } from '#app/database/positions/positions.ts'
import { PROVIDER_FACTS } from '#app/database/servers/provider-facts.ts'
import { findServer } from '#app/database/servers/servers.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { type FailureCode, failureCodeOf } from '#app/lib/errors/failure-code.ts'
import { parseLocator } from '#app/lib/publication/locator.ts'
import { loadProvider } from '#app/services/providers.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { lastPushedFor } from './last-pushed.ts'
import type { ProgressConnection, ServerBook, ServerCopy } from './progress-source.ts'
import type { SyncPlace } from './server-rules.ts'

/* Finds an entry's copies on servers, and asks each server for its place. */

const TIME_LIMIT_MS = 8000

/** Reads each book's row once in a pass. */
export type ReadBook = ReturnType<typeof memoize<typeof getBookRow>>
type Connected = { copy: ServerCopy; connection: ProgressConnection }
export type SyncCandidate = Connected & {
  /** The server's place. Null if it has none, or hasn't answered. */
  remote: SyncPlace | null
  failure: FailureCode | null
}

export const messageOf = (error: unknown): string =>
  error instanceof TimeoutError ? 'timed out' : syncErrorMessage(error)
export const limitTime = <T>({ hasOwnTimeLimit }: ProgressConnection, call: () => Promise<T>): Promise<T> =>
  hasOwnTimeLimit ? call() : withTimeout(call, TIME_LIMIT_MS)

/** The entry's books on servers that keep places, signed in or not. */
export async function listServerBooks(uuids: readonly string[]): Promise<ServerBook[]> {
  const books = []
  for (const bookUuid of uuids) {
    const fields = await getBookServerFields(bookUuid)
    const serverBookUuid = fields?.serverBookUuid ?? fields?.opdsEntryId
    const server = fields?.serverUuid ? await findServer(fields.serverUuid) : undefined
    if (!serverBookUuid || !server) continue
    const { keepsPlaces, name: label } = PROVIDER_FACTS[server.provider]
    if (!keepsPlaces) continue
    const book = { bookUuid, server, serverBookUuid, label }
    books.push({ ...book, lastPushed: await lastPushedFor(book) })
  }
  return books
}

const connect = async (copy: ServerCopy) => (await loadProvider(copy.server.provider))?.progress?.(copy)

/** Leaves out the books of servers on which the user is signed out. */
async function serverCopiesOf(books: readonly ServerBook[], readBook: ReadBook) {
  const rows = await getPositionsForBooks(books.map(({ bookUuid }) => bookUuid))
  const copies: Connected[] = []
  for (const serverBook of books) {
    const { bookUuid } = serverBook
    const copy: ServerCopy = {
      ...serverBook,
      current: parseLocator(rows.find((row) => row.bookUuid === bookUuid)?.locator),
      async book() {
        const row = await readBook(bookUuid)
        if (!row) throw new Error('the book is gone')
        return row
      },
    }
    try {
      const connection = await connect(copy)
      if (connection) copies.push({ copy, connection })
    } catch (error) {
      // The login is damaged, but the other servers still get the position
      logger.warn(`[server-progress] ${copy.label} login unusable: ${messageOf(error)}`)
    }
  }
  return copies
}

/** Returns the server if it may answer now: with a new token for the user, or at another of its addresses. */
async function findAgain({ server }: ServerCopy, failure: unknown, dispatch?: AppDispatch) {
  const source = await loadProvider(server.provider)
  if (dispatch && source?.askAccount && failureCodeOf(failure) === 'signInNeeded') {
    await source.askAccount(server.uuid, dispatch)
    return findServer(server.uuid)
  }
  // The user may have left home since the server was last asked
  const { findAtOtherAddress } = await import('#app/features/sources/health/health-check.ts')
  return findAtOtherAddress(server)
}

async function readServerPlace(
  { copy, connection }: Connected,
  dispatch?: AppDispatch,
): Promise<SyncCandidate> {
  try {
    return { copy, connection, remote: await limitTime(connection, connection.read), failure: null }
  } catch (error) {
    logger.info(`[server-progress] ${copy.label} read skipped: ${messageOf(error)}`)
    const server = await findAgain(copy, error, dispatch).catch(() => null)
    const there = server && { ...copy, server }
    const other = there && (await connect(there).catch(() => null))
    return other
      ? readServerPlace({ copy: there, connection: other })
      : { copy, connection, remote: null, failure: failureCodeOf(error) }
  }
}

/** A server that has no place yet gets a page, where its source wants one and the text of its copy is known here. */
export const getsPage = ({ connection, remote }: SyncCandidate, row: BookRow | null): boolean =>
  !remote && !!connection.startsInText && !!(row?.ebook?.manifest ?? row?.readaloud?.epubManifest)

/** Stores the chapters of a server's audiobook that was never opened: places there and here are compared by chapter. */
async function loadChapters(candidate: SyncCandidate, readBook: ReadBook): Promise<void> {
  const { bookUuid, server } = candidate.copy
  const row = await readBook(bookUuid)
  if (candidate.failure || row?.audiobook?.manifest !== null || getsPage(candidate, row)) return
  const source = await loadProvider(server.provider)
  await withTimeout(async () => source?.audioManifest?.(bookUuid, false), TIME_LIMIT_MS).catch(noop)
  readBook.cache.delete(bookUuid)
}

/** All servers are asked at the same time. */
export async function readCandidates(
  books: readonly ServerBook[],
  readBook: ReadBook,
  dispatch?: AppDispatch,
): Promise<SyncCandidate[]> {
  const copies = await serverCopiesOf(books, readBook)
  const candidates = await Promise.all(copies.map((each) => readServerPlace(each, dispatch)))
  await Promise.all(candidates.map((candidate) => loadChapters(candidate, readBook)))
  return candidates
}
