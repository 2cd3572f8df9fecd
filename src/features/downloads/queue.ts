import pLimit from 'p-limit'
import { logger } from '#app/core/logging/logger.ts'
import { canDownloadNow } from '#app/core/network-policy.ts'
import { clampConcurrentDownloads } from '#app/core/preferences/concurrent-downloads.ts'
import { getPreferences } from '#app/database/preferences.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { bookDownloadEndpoints } from './endpoints.ts'
import { countInFlightDownloads, getQueuedDownloads } from './queries.ts'
import { partitionQueuedByBackoff, type QueuedDownload } from './queue-rules.ts'

/* The queue is the format rows in "QUEUED". It starts them through `downloadBook`, as slots come free. */

const MIN_WAKE_UP_MS = 1000
const DRAIN_INTERVAL_MS = 30_000

type AdvanceOptions = { reason?: string; ignoreBackoff?: boolean }

/** Overlapping advances would count the same free slots. */
const oneAtATime = pLimit(1)
const lastDrains = new Map<string, number>()
let wakeUp: ReturnType<typeof setTimeout> | undefined

async function countFreeSlots(): Promise<number> {
  const { network } = await getPreferences()
  const { allowed, reason } = canDownloadNow(network)
  if (!allowed) {
    logger.debug(`[downloadQueue] queued downloads blocked by network policy: ${reason}`)
    return 0
  }
  return Math.max(
    0,
    clampConcurrentDownloads(network.maxConcurrentDownloads) - (await countInFlightDownloads()),
  )
}

function armWakeUp(dispatch: AppDispatch, inMs: number): void {
  const delay = Math.max(MIN_WAKE_UP_MS, inMs)
  logger.debug(`[downloadQueue] arming backoff wake-up in ${Math.round(delay / 1000)}s`)
  wakeUp = setTimeout(() => {
    advanceDownloadQueue(dispatch, { reason: 'backoff elapsed' }).catch((error: unknown) =>
      logger.warn('[downloadQueue] could not advance', error),
    )
  }, delay)
}

/** Starts queued downloads up to the concurrency limit, and wakes up again when a back-off ends. */
export const advanceDownloadQueue = (
  dispatch: AppDispatch,
  { reason, ignoreBackoff }: AdvanceOptions = {},
): Promise<{ started: QueuedDownload[] }> =>
  oneAtATime(async () => {
    const queued = await getQueuedDownloads()
    clearTimeout(wakeUp)
    if (!queued.length) return { started: [] }
    const { eligible, nextEligibleInMs } = ignoreBackoff
      ? { eligible: queued, nextEligibleInMs: null }
      : partitionQueuedByBackoff(queued, Date.now())
    if (nextEligibleInMs !== null) armWakeUp(dispatch, nextEligibleInMs)

    const started = eligible.slice(0, await countFreeSlots())
    for (const { bookUuid, format } of started) {
      logger.info(
        `[downloadQueue] starting queued download ${bookUuid} (${format})${reason ? ` after ${reason}` : ''}`,
      )
      const request = { bookUuid, format, silentPolicyBlock: true, onlyIfQueued: true }
      await dispatch(bookDownloadEndpoints.endpoints.downloadBook.initiate(request, { track: false }))
    }
    return { started }
  })

/** Something changed that may let failed downloads succeed: they skip their back-off. Once per reason in 30 seconds. */
export async function signalDownloadQueue(dispatch: AppDispatch, reason: string): Promise<void> {
  const last = lastDrains.get(reason)
  if (last !== undefined && Date.now() - last < DRAIN_INTERVAL_MS) return
  lastDrains.set(reason, Date.now())
  logger.info(`[downloadQueue] fresh signal: ${reason} - draining queue`)
  await advanceDownloadQueue(dispatch, { reason, ignoreBackoff: true })
}
