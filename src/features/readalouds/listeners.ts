import { isAnyOf } from '@reduxjs/toolkit'
import { logger } from '#app/core/logging/logger.ts'
import { haveBooksInUseChanged } from '#app/features/playback/selectors.ts'
import {
  appForegrounded,
  migrationsComplete,
  readaloudCreateJobAction,
  readaloudCreateRequested,
  readaloudDownloadFailed,
  readaloudDownloadFinished,
} from '#app/store/actions.ts'
import { onAction, startAppListening } from '#app/store/listening.ts'
import { listActiveCreateJobs } from './create-jobs.ts'
import { getReadaloudSwapRequested, listPendingSwaps } from './queries.ts'
import { setReadaloudSwapRequested } from './swap.ts'

const AFTER_LAUNCH_MS = 5000
const AFTER_FOREGROUND_MS = 1000

const loadRunner = () => import('./create-runner.ts')

export function startReadaloudListeners(): void {
  onAction(readaloudCreateRequested, async ({ payload }, { dispatch }) =>
    (await loadRunner()).startCreateJob(dispatch, payload),
  )
  onAction(readaloudCreateJobAction, async ({ payload }, { dispatch }) =>
    (await loadRunner()).actOnCreateJob(dispatch, payload),
  )
  onAction(isAnyOf(migrationsComplete, appForegrounded), async (action, api) => {
    await api.delay(migrationsComplete.match(action) ? AFTER_LAUNCH_MS : AFTER_FOREGROUND_MS)
    if ((await listActiveCreateJobs()).length) await (await loadRunner()).advanceAll(api.dispatch)
  })

  onAction(readaloudDownloadFinished, async ({ payload: { bookUuid } }, { dispatch }) => {
    if ((await getReadaloudSwapRequested(bookUuid)) !== null)
      await (await import('./swap-completion.ts')).completeReadaloudSwap(dispatch, bookUuid)
  })
  // When the readaloud arrived, the books that it replaces were in use, or the app was closed
  startAppListening({
    predicate: (action, now, before) =>
      migrationsComplete.match(action) || haveBooksInUseChanged(now, before),
    async effect(_, { dispatch }) {
      for (const bookUuid of await listPendingSwaps())
        await (await import('./swap-completion.ts')).completeReadaloudSwap(dispatch, bookUuid)
    },
  })
  onAction(readaloudDownloadFailed, async ({ payload: { bookUuid } }) => {
    if ((await getReadaloudSwapRequested(bookUuid)) === null) return
    await setReadaloudSwapRequested(bookUuid, null)
    logger.info('[readaloud-swap] readaloud download failed; swap abandoned')
  })
}
