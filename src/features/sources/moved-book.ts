import { logger } from '#app/core/logging/logger.ts'
import { type EntryBook, getBook } from '#app/database/entries/entry-books.ts'
import { db } from '#app/database/handles.ts'
import { PROVIDER_FACTS } from '#app/database/servers/provider-facts.ts'
import type { Server } from '#app/database/servers/servers.ts'
import { isSourceGone } from '#app/features/downloads/queue-rules.ts'
import { untilAborted } from '#app/lib/async/until-aborted.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { ExplainedError, GoneError, httpStatusOf } from '#app/lib/errors/failure-code.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'
import { loadProvider } from '#app/services/providers.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { runningSyncEnded } from './syncs-in-progress.ts'

/** Many downloads can fail at once, and each sync reads the whole library. */
const SEARCH_INTERVAL_MS = 15_000
/** A sync that takes longer than the user will wait still lets the next attempt succeed. */
const LONGEST_WAIT_MS = 20_000
const searches = new Map<string, { startedAt: number; ended: Promise<void> }>()

async function syncAnew({ uuid, provider }: Server, dispatch: AppDispatch): Promise<void> {
  // The running sync may have missed the change
  await runningSyncEnded(uuid)
  await (await loadProvider(provider))?.sync(uuid, dispatch, { isBookLost: true }).catch((error: unknown) => {
    logger.warn(`[movedBook] sync of ${uuid} failed: ${syncErrorMessage(error)}`)
    // Some proxies answer 404 for everything while the server behind them restarts
    if (isSourceGone(error)) throw new Error('The server is unreachable now')
  })
}

/** Rejects when the server isn't there now. */
function search(server: Server, dispatch: AppDispatch): Promise<void> {
  const last = searches.get(server.uuid)
  if (last && !hasPassed(SEARCH_INTERVAL_MS, last.startedAt)) return last.ended
  const ended = syncAnew(server, dispatch)
  searches.set(server.uuid, { startedAt: Date.now(), ended })
  return ended
}

/** Returns by what the server is asked for this book, as one text. Its ids may have changed since it was read. */
async function remoteKeysOf({ uuid, serverBookUuid, opdsEntryId }: EntryBook): Promise<string> {
  const addresses = await db
    .selectFrom('book')
    .leftJoin('ebook', 'ebook.bookUuid', 'book.uuid')
    .leftJoin('audiobook', 'audiobook.bookUuid', 'book.uuid')
    .leftJoin('podcast', 'podcast.bookUuid', 'book.uuid')
    .select(['ebook.sourceUrl as ebookUrl', 'audiobook.sourceUrl as audioUrl', 'episodesStamp'])
    .where('book.uuid', '=', uuid)
    .executeTakeFirst()
  return JSON.stringify([serverBookUuid, opdsEntryId, addresses])
}

/** A server also refuses what is in a library that the account may no longer use. */
const isOutOfReach = (error: unknown) => isSourceGone(error) || httpStatusOf(error) === 403

/** Says what is wrong with a book that a sync didn't find elsewhere. */
function lostBookError({ provider }: Server, cause: unknown): Error {
  const where = `your ${PROVIDER_FACTS[provider].name} server.`
  return isSourceGone(cause)
    ? new GoneError(`This book was moved or deleted on ${where}`, { cause })
    : new ExplainedError('refused', `Your account can't open this book on ${where}`, { cause })
}

/**
 * Calls `ask` with the book. If the server lacks it, or has another book in its place, it may have been moved since the
 * last sync: then this syncs the server, and calls `ask` once more if the book was found. Waits for the sync until the
 * signal is aborted.
 */
export async function askForBook<Answer>(
  {
    book,
    server,
    signal = AbortSignal.timeout(LONGEST_WAIT_MS),
  }: { book: EntryBook; server: Server; signal?: AbortSignal },
  ask: (book: EntryBook) => Promise<Answer>,
  dispatch: AppDispatch,
): Promise<Answer> {
  const known = await remoteKeysOf(book)
  try {
    return await ask(book)
  } catch (error) {
    if (!isOutOfReach(error)) throw error
    if (!signal.aborted) await untilAborted(search(server, dispatch), signal)
    const found = !signal.aborted && (await getBook(book.uuid))
    if (!found || (await remoteKeysOf(found)) === known) throw lostBookError(server, error)
    return ask(found)
  }
}
