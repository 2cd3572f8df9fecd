import { LECTERN_LABS_ENABLED } from '#app/core/build-flags.ts'
import { deferUntilSettled } from '#app/core/idle.ts'
import type { StoreAccess } from '#app/features/deep-view/queue/hooks.ts'
import { getDeepViewQueueSnapshot } from '#app/features/deep-view/queue/snapshot.ts'
import { storyLecternEndpoints } from '#app/features/deep-view/series/endpoints.ts'
import { bookOpened } from '#app/features/playback/playback-slice.ts'
import { getHeldPreferences } from '#app/features/playback/selectors.ts'
import { bookTranscriptViewLoaded } from '#app/features/transcripts/slice.ts'
import {
  deepViewAudioIndexRequested,
  deepViewIndexRequested,
  deepViewIndexStopped,
  type DeepViewJob,
} from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'

const RESUME_DELAY_MS = 1500

const loadQueue = () =>
  Promise.all([
    import('#app/features/deep-view/queue/queue.ts'),
    import('#app/features/deep-view/queue/hooks.ts'),
  ])

export function startDeepViewListeners(): void {
  let lastOpenedAt = 0

  async function enqueue(jobs: readonly DeepViewJob[], store: StoreAccess): Promise<void> {
    if (!jobs.length || !LECTERN_LABS_ENABLED || !getHeldPreferences(store.getState())?.showStoryLectern)
      return
    const [{ enqueueDeepViewJobs, whenDeepViewQueueIdle }, { createQueueHooks }] = await loadQueue()
    enqueueDeepViewJobs(
      jobs,
      createQueueHooks(store, () => lastOpenedAt),
    )
    // Awaited so that a failure of the queue is reported as a failure of this effect
    await whenDeepViewQueueIdle()
  }

  onAction(bookOpened, () => {
    lastOpenedAt = Date.now()
  })
  onAction(deepViewIndexRequested, ({ payload }, store) => enqueue(payload.jobs, store))
  onAction(deepViewAudioIndexRequested, ({ payload }, store) => enqueue(payload.jobs, store))
  onAction(deepViewIndexStopped, async ({ payload }) => {
    const [{ cancelDeepViewJob }] = await loadQueue()
    cancelDeepViewJob(payload.bookUuid)
  })
  // The page with the button that stops jobs goes with the switch
  onAction(preferenceEndpoints.endpoints.updateGlobalPreference.matchFulfilled, async ({ meta }) => {
    const { name, value } = meta.arg.originalArgs
    if (name !== 'showStoryLectern' || value) return
    const [{ cancelDeepViewJob }] = await loadQueue()
    for (const bookUuid of getDeepViewQueueSnapshot().bookUuids) cancelDeepViewJob(bookUuid)
  })
  onAction(bookTranscriptViewLoaded, async ({ payload: { audioBookUuid: bookUuid, status } }, store) => {
    if (status === 'COMPLETE' && (await (await import('./queries.ts')).isAudioIndexWanted(bookUuid)))
      await enqueue([{ bookUuid, format: 'audiobook', transcribed: true }], store)
  })
  onAction(storyLecternEndpoints.endpoints.getSeriesLectern.matchFulfilled, async ({ payload }, store) => {
    const jobs = payload?.resumeAudioJobs
    if (!jobs?.length) return
    await new Promise<void>((resolve) => deferUntilSettled(resolve, { minDelayMs: RESUME_DELAY_MS }))
    await enqueue(jobs, store)
  })
}
