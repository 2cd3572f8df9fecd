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
import { syncErrorMessage } from '#app/lib/error-text.ts'
import { startAppListening } from '#app/store/listening.ts'
import type { AppDispatch } from '#app/store/types.ts'
import type { StorytellerBook } from './book-record.ts'
import { refreshPermissions } from './permission-refresh.ts'
import { serverApi } from './server-api.ts'

const runningReconciles = new Map<string, Promise<void>>()

/** Settles when the server's running reconcile and the chain that follows it have ended. */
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
  breadcrumbSync('start')
  try {
    const server = await findServer(serverUuid)
    if (!server || (server.managed === 'true' && !LECTERN_CLOUD_ENABLED)) return
    const changed = await (await import('./reconcile.ts')).reconcileBookList(server, records, dispatch)
    dispatch(clearServerSyncError(serverUuid))
    // screens ask for the list every few seconds, and linking and cloud sync must not run each time
    if (changed) await (await import('./post-sync-chain.ts')).runPostSyncChain(server, dispatch)
  } catch (error) {
    dispatch(markServerSyncError({ serverUuid, message: syncErrorMessage(error) }))
    throw error
  } finally {
    logger.debug(`[listBooksListener] main-${serverUuid} took ${Date.now() - started}ms`)
    logger.debug('Done syncing book metadata from server')
    runningReconciles.delete(serverUuid)
    leavePhase(phase)
    dispatch(serverSyncFinished(serverUuid))
  }
}

/** Stores every book list that a server returns, whatever screen or sync requested it. */
export function startStorytellerListeners(): void {
  const { listBooks } = serverApi.endpoints
  startAppListening({
    matcher: listBooks.matchPending,
    effect({ meta }, { dispatch }) {
      dispatch(serverSyncStarted(meta.arg.originalArgs.serverUuid))
    },
  })
  startAppListening({
    matcher: listBooks.matchRejected,
    effect({ meta, payload, error }, { dispatch }) {
      // the caller was given the cached list, or joined a request that goes on
      if (meta.condition) return
      const { serverUuid } = meta.arg.originalArgs
      if (!runningReconciles.has(serverUuid)) dispatch(serverSyncFinished(serverUuid))
      // a refused sign-in shows as the server's health
      if (!meta.aborted && payload?.status !== 401)
        dispatch(markServerSyncError({ serverUuid, message: syncErrorMessage(payload ?? error) }))
    },
  })
  startAppListening({
    matcher: listBooks.matchFulfilled,
    effect: ({ meta }, { dispatch }) => refreshPermissions(meta.arg.originalArgs.serverUuid, dispatch),
  })
  startAppListening({
    matcher: listBooks.matchFulfilled,
    effect: (_, { dispatch }) => signalDownloadQueue(dispatch, 'server sync success'),
  })
  startAppListening({
    matcher: listBooks.matchFulfilled,
    async effect({ meta, payload }, { dispatch }) {
      const { serverUuid } = meta.arg.originalArgs
      if (runningReconciles.has(serverUuid)) return
      const running = reconcile(serverUuid, payload, dispatch)
      runningReconciles.set(serverUuid, running)
      await running
    },
  })
}
