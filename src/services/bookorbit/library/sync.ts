import { logger } from '#app/core/logging/logger.ts'
import { notePlacesMissing } from '#app/database/positions/positions.ts'
import { listServerLibraries } from '#app/database/servers/libraries.ts'
import { getServer, setServerLastSyncedAt } from '#app/database/servers/servers.ts'
import {
  clearServerReauth,
  clearServerSyncError,
  serverSyncFinished,
  serverSyncStarted,
} from '#app/features/library/slice.ts'
import { forgetPushed } from '#app/features/positions/server-sync/last-pushed.ts'
import {
  filterKnownServerBookIds,
  type ImportReport,
  type RemoteBook,
  upsertServerLibraryBooks,
} from '#app/features/sources/catalog-import.ts'
import { findUnlistedBooks, trimServerLibraryBooks } from '#app/features/sources/catalog-prune.ts'
import { holdBackNamesakes } from '#app/features/sources/changed-catalog-ids.ts'
import { askServerWhereItIs } from '#app/features/sources/health/moved-server.ts'
import { showSyncFailure } from '#app/features/sources/source-failures.ts'
import { runningSyncEnded, syncsInProgress } from '#app/features/sources/syncs-in-progress.ts'
import { createKeyedSingleFlight } from '#app/lib/async/single-flight.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { stopsOtherRequests } from '#app/lib/errors/failure-code.ts'
import { obfuscateId } from '#app/lib/errors/redaction.ts'
import { bookOrbitSyncCompleted } from '#app/services/bookorbit/listeners.ts'
import type { BookOrbitBook } from '#app/services/bookorbit/records.ts'
import { bookOrbitClient } from '#app/services/bookorbit/session.ts'
import { sourceSynced } from '#app/store/actions.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { booksWithPendingAnnotations } from './annotation-rows.ts'
import { syncOrbitAnnotations } from './annotation-sync.ts'
import { warmBookOrbitCovers } from './covers.ts'
import { discoverBookOrbitLibraries, requireServer } from './discovery.ts'
import { mapBook } from './mapping.ts'
import { moveBookOrbitState } from './moved-state.ts'
import {
  leaveFormatsToCopies,
  localBookForRemote,
  rememberBookOrbitBooks,
  rescannedIds,
  unlistedIdsToKeep,
  withKnownCovers,
} from './queries.ts'

/** How many books to write at once. Each write searches all of the server's books, so this is several pages. */
const BOOKS_PER_WRITE = 500

export type BookOrbitSyncResult = { report: ImportReport; removed: number }

async function pushPendingAnnotations(serverUuid: string): Promise<void> {
  for (const bookUuid of await booksWithPendingAnnotations(serverUuid))
    await syncOrbitAnnotations(bookUuid).catch((error: unknown) => {
      // The server may lack this book, but take the edits in others
      if (stopsOtherRequests(error)) throw error
    })
}

/** Writes each batch while the next one is read. Books that were read before a failure are still written. */
async function writeWhileListing(
  pages: AsyncIterable<BookOrbitBook[]>,
  write: (books: BookOrbitBook[]) => Promise<void>,
): Promise<void> {
  const listed: BookOrbitBook[] = []
  let writing = Promise.resolve()
  try {
    for await (const page of pages) {
      if (listed.push(...page) < BOOKS_PER_WRITE) continue
      await writing
      writing = write(listed.splice(0))
      // Its failure is thrown where it is awaited
      writing.catch(() => {})
    }
  } finally {
    await writing
    await write(listed)
  }
}

/**
 * For books that got their former ids when a server was set up anew, or scanned its folders anew: it has no highlights and
 * places of theirs.
 */
async function sendStateAgain(serverUuid: string, ids: readonly string[]): Promise<void> {
  const bookUuids = []
  for (const id of ids) {
    const uuid = await localBookForRemote(serverUuid, Number(id))
    if (!uuid) continue
    await moveBookOrbitState(serverUuid, { uuid, from: id, to: id })
    bookUuids.push(uuid)
  }
  if (!bookUuids.length) return
  await forgetPushed(bookUuids)
  await notePlacesMissing(bookUuids)
}

async function syncPass(serverUuid: string, force: boolean): Promise<BookOrbitSyncResult> {
  const server = await getServer(serverUuid)
  const client = await bookOrbitClient(serverUuid)
  await discoverBookOrbitLibraries(serverUuid)
  // Read together with the libraries. Otherwise, if the user switches a library off during the sync, its books would
  // look deleted
  const hiddenBefore = (await unlistedIdsToKeep(serverUuid)).hidden
  const libraries = (await listServerLibraries(serverUuid)).filter(({ enabled }) => enabled === 'true')
  const keep = new Set(hiddenBefore)
  const missing = new Set<string>()
  const report: ImportReport = { created: [], updated: [] }
  const namesakes = holdBackNamesakes(serverUuid)
  const rescanned = new Set<string>()
  const importBooks = async (books: readonly RemoteBook[]) => {
    const ids = books.map(({ remoteId }) => remoteId)
    await sendStateAgain(
      serverUuid,
      ids.filter((id) => rescanned.delete(id)),
    )
    await upsertServerLibraryBooks(serverUuid, books, report)
  }

  for (const { key } of libraries)
    await writeWhileListing(client.books(Number(key)), async (listed) => {
      await requireServer(serverUuid)
      const books = await withKnownCovers(serverUuid, listed)
      const withoutFiles = books.flatMap(({ id, isMissing }) => (isMissing ? String(id) : []))
      const heldWithoutFiles = await filterKnownServerBookIds(serverUuid, withoutFiles)
      for (const id of withoutFiles) missing.add(id)
      for (const { id } of books) keep.add(String(id))
      for (const id of await rescannedIds(serverUuid, books)) rescanned.add(id)
      await rememberBookOrbitBooks(serverUuid, books)
      const records = books
        .filter(({ id, isMissing }) => !isMissing || heldWithoutFiles.has(String(id)))
        .map((book) => mapBook(server.baseUrl, book, force))
      await importBooks(await namesakes.sift(records))
    })

  const { hidden, annotated } = await unlistedIdsToKeep(serverUuid)
  for (const remoteId of hidden) keep.add(remoteId)
  const { books, changed } = await namesakes.release(
    await findUnlistedBooks(serverUuid, keep.difference(missing)),
  )
  for (const book of changed) {
    await moveBookOrbitState(serverUuid, book)
    rescanned.delete(book.to)
  }
  await importBooks(books)
  const unlisted = await findUnlistedBooks(serverUuid, keep)
  for (const remoteId of annotated) keep.add(remoteId)
  const removed = await trimServerLibraryBooks(serverUuid, keep)
  if (unlisted.length) await leaveFormatsToCopies(serverUuid, unlisted)
  await setServerLastSyncedAt(serverUuid)
  // The edits stay queued for the next sync
  await pushPendingAnnotations(serverUuid).catch(() => {})
  logger.info(
    `[BookOrbit] Library sync completed: libraries=${libraries.length} created=${report.created.length} updated=${report.updated.length} removed=${removed}`,
  )
  return { report, removed }
}

const oncePerServer = createKeyedSingleFlight<BookOrbitSyncResult>()
/** Syncs a server. A call during a sync joins it, unless everything must be read again. */
export async function syncBookOrbit(serverUuid: string, force = false): Promise<BookOrbitSyncResult> {
  if (force) await runningSyncEnded(serverUuid)
  syncsInProgress.add(serverUuid)
  return oncePerServer(serverUuid, () =>
    syncPass(serverUuid, force).finally(() => syncsInProgress.delete(serverUuid)),
  )
}

/**
 * Syncs a server and updates the store. Never rejects: returns false after a failure, which the server's page shows.
 */
export async function runBookOrbitSync(
  dispatch: AppDispatch,
  serverUuid: string,
  force = false,
): Promise<boolean> {
  dispatch(serverSyncStarted(serverUuid))
  try {
    const result = await askServerWhereItIs(serverUuid, () => syncBookOrbit(serverUuid, force), dispatch)
    dispatch(clearServerSyncError(serverUuid))
    dispatch(clearServerReauth(serverUuid))
    dispatch(bookOrbitSyncCompleted({ serverUuid }))
    dispatch(sourceSynced({ serverUuid, provider: 'bookorbit_manual' }))
    void warmBookOrbitCovers(serverUuid, [...result.report.created, ...result.report.updated])
    return true
  } catch (error) {
    const message = syncErrorMessage(error)
    logger.warn(`[BookOrbit] Library sync failed for ${obfuscateId(serverUuid)}: ${message}`)
    await showSyncFailure(serverUuid, error, dispatch)
    return false
  } finally {
    dispatch(serverSyncFinished(serverUuid))
  }
}
