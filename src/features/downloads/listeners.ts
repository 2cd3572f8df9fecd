import { isAnyOf } from '@reduxjs/toolkit'
import { logger } from '#app/core/logging/logger.ts'
import { serversWithReturns } from '#app/database/books/returning-books.ts'
import { listEndpoints } from '#app/features/library/list-endpoints.ts'
import { connectionEndpoints } from '#app/features/sources/health/connection-endpoints.ts'
import { onNetworkChange } from '#app/platform/network-state.ts'
import { listMembershipsArrived, migrationsComplete, sourceSynced } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import { backfillList, downloadNewListMembers, queueAutoDownloadListBooks } from './auto-download.ts'
import { bookDownloadEndpoints } from './endpoints.ts'
import { advanceDownloadQueue, signalDownloadQueue } from './queue.ts'
import { recoverDownloads } from './recovery.ts'
import { startAutoDeleteListeners } from './storage/auto-delete.ts'
import { scheduleStorageBudgetPass, startStorageBudgetListeners } from './storage/budget.ts'
import { scheduleLibraryCleanupAfterSync } from './storage/cleanup.ts'
import { startDownloadWhileStreamingListener } from './while-streaming.ts'

export function startDownloadListeners(): void {
  const { cancelDownload, deleteBook } = bookDownloadEndpoints.endpoints
  const { addBookToList, updateList } = listEndpoints.endpoints

  onAction(isAnyOf(cancelDownload.matchFulfilled, deleteBook.matchFulfilled), async (_, { dispatch }) => {
    await advanceDownloadQueue(dispatch, { reason: 'cancel' })
  })
  onAction(sourceSynced, async ({ payload }, listener) => {
    const { dispatch } = listener
    scheduleLibraryCleanupAfterSync(payload.serverUuid, dispatch)
    // While the server was away, its books were left out
    scheduleStorageBudgetPass(listener, 'server synced')
    if (serversWithReturns.delete(payload.serverUuid)) await queueAutoDownloadListBooks()
    await signalDownloadQueue(dispatch, `server sync success: ${payload.serverUuid}`)
  })
  onAction(migrationsComplete, async (_, listener) => {
    const { dispatch } = listener
    listener.unsubscribe()
    // Only changes are reported. A change from mobile data to Wi-Fi may allow queued downloads as well
    onNetworkChange(({ isConnected }) => {
      if (!isConnected) return
      scheduleStorageBudgetPass(listener, 'connectivity restored')
      signalDownloadQueue(dispatch, 'connectivity restored').catch((error: unknown) =>
        logger.warn('[downloadDrainSignals] drain failed', error),
      )
    })
    logger.debug('[downloadDrainSignals] network-state listener registered for queue drains')
    await recoverDownloads(dispatch)
  })

  // The server may answer at the address that the user has entered
  onAction(connectionEndpoints.endpoints.updateServerConnection.matchFulfilled, async (_, { dispatch }) => {
    await advanceDownloadQueue(dispatch, { reason: 'new address', ignoreBackoff: true })
  })
  // More may run at once, or without Wi-Fi
  onAction(
    preferenceEndpoints.endpoints.updateGlobalPreference.matchFulfilled,
    async ({ meta }, listener) => {
      if (meta.arg.originalArgs.name !== 'network') return
      scheduleStorageBudgetPass(listener, 'network settings')
      await advanceDownloadQueue(listener.dispatch, { reason: 'network settings' })
    },
  )

  onAction(addBookToList.matchFulfilled, ({ meta }, { dispatch }) =>
    downloadNewListMembers(dispatch, [meta.arg.originalArgs]),
  )
  onAction(listMembershipsArrived, ({ payload }, { dispatch }) =>
    downloadNewListMembers(dispatch, payload.memberships),
  )
  onAction(updateList.matchFulfilled, async ({ meta }, { dispatch }) => {
    const { uuid, patch } = meta.arg.originalArgs
    if (patch.autoDownload) await backfillList(dispatch, uuid)
  })

  startDownloadWhileStreamingListener()
  startStorageBudgetListeners()
  startAutoDeleteListeners()
}
