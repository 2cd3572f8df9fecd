import { LECTERN_CLOUD_ENABLED } from '#app/core/build-flags.ts'
import { logger } from '#app/core/logging/logger.ts'
import { enterPhase, leavePhase } from '#app/core/performance/marks.ts'
import { breadcrumbSync } from '#app/core/reporting/breadcrumbs.ts'
import { findServer } from '#app/database/servers/servers.ts'
import { signalDownloadQueue } from '#app/features/downloads/queue.ts'
import {
  clearServerSyncError,
  markServerSyncError,
  serverSyncFinished,
  serverSyncStarted,
} from '#app/features/library/slice.ts'
import { syncFailureText } from '#app/features/sources/source-failures.ts'
import { syncsInProgress } from '#app/features/sources/syncs-in-progress.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { onAction } from '#app/store/listening.ts'
import type { AppDispatch } from '#app/store/types.ts'
import type { StorytellerBook } from './book-record.ts'
import { refreshPermissions } from './permission-refresh.ts'
import { serverApi } from './server-api.ts'

const runningReconciles = new Map<string, Promise<void>>()

/** Settles when the current import of the server's book list, and the steps after it, have ended. */
export const currentReconcile = (serverUuid: string): Promise<void> =>
  runningReconciles.get(serverUuid) ?? Promise.resolve()

async function reconcile(
  serverUuid: string,
  records: StorytellerBook[],
  dispatch: AppDispatch,
): Promise<void> {
  const started = Date.now()
  const phase = `storyteller ${serverUuid}`
  logger.info(`[listBooksListener] sync started for serverUuid=${serverUuid}`)
  enterPhase(phase, 'storyteller sync')
  // An earlier import can have ended while this list was requested
  syncsInProgress.add(serverUuid)
  breadcrumbSync('start')
  try {
    const server = await findServer(serverUuid)
    if (!server || (server.managed === 'true' && !LECTERN_CLOUD_ENABLED)) return
    const changed = await (await import('./reconcile.ts')).reconcileBookList(server, records, dispatch)
    dispatch(clearServerSyncError(serverUuid))
    // Screens request the list every few seconds, and linking and cloud sync must not run each time
    if (changed) await (await import('./post-sync-chain.ts')).runPostSyncChain(server, dispatch)
  } catch (error) {
    dispatch(markServerSyncError({ serverUuid, message: syncErrorMessage(error) }))
    throw error
  } finally {
    logger.debug(`[listBooksListener] main-${serverUuid} took ${Date.now() - started}ms`)
    logger.debug('Done syncing book metadata from server')
    runningReconciles.delete(serverUuid)
    syncsInProgress.delete(serverUuid)
    leavePhase(phase)
    dispatch(serverSyncFinished(serverUuid))
  }
}

/** Imports every book list that a server returns, whichever screen or sync requested it. */
export function startStorytellerListeners(): void {
  const { listBooks } = serverApi.endpoints
  onAction(listBooks.matchPending, ({ meta }, { dispatch }) => {
    const { serverUuid } = meta.arg.originalArgs
    syncsInProgress.add(serverUuid)
    dispatch(serverSyncStarted(serverUuid))
  })
  onAction(listBooks.matchRejected, ({ meta, payload, error }, { dispatch }) => {
    // The caller got the cached list, or joined a running request
    if (meta.condition) return
    const { serverUuid } = meta.arg.originalArgs
    if (!runningReconciles.has(serverUuid)) {
      syncsInProgress.delete(serverUuid)
      dispatch(serverSyncFinished(serverUuid))
    }
    if (meta.aborted) return
    // A refused sign-in is shown in the server's status, and not an earlier failure beside it
    if (payload?.status === 401) dispatch(clearServerSyncError(serverUuid))
    else dispatch(markServerSyncError({ serverUuid, message: syncFailureText(payload ?? error) }))
  })
  onAction(listBooks.matchFulfilled, ({ meta }, { dispatch }) =>
    refreshPermissions(meta.arg.originalArgs.serverUuid, dispatch),
  )
  onAction(listBooks.matchFulfilled, ({ meta }, { dispatch }) =>
    signalDownloadQueue(dispatch, `server sync success: ${meta.arg.originalArgs.serverUuid}`),
  )
  onAction(listBooks.matchFulfilled, async ({ meta, payload }, { dispatch }) => {
    const { serverUuid } = meta.arg.originalArgs
    if (runningReconciles.has(serverUuid)) return
    const running = reconcile(serverUuid, payload, dispatch)
    runningReconciles.set(serverUuid, running)
    await running
  })
}
