import { logger } from '#app/core/logging/logger.ts'
import { canDownloadNow } from '#app/core/network-policy.ts'
import { migrationsCompletedWithin } from '#app/database/connection/migrations-gate.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { getServers, type Server } from '#app/database/servers/servers.ts'
import { bookDownloadEndpoints } from '#app/features/downloads/endpoints.ts'
import { countInFlightDownloads, getQueuedDownloads } from '#app/features/downloads/queries.ts'
import { beginNotificationBatch, endNotificationBatch } from '#app/features/notifications/batch.ts'
import { hasAnyNewBookSubscription } from '#app/features/notifications/follows.ts'
import { whenNewBooksEvaluated } from '#app/features/notifications/listeners.ts'
import { hasNotificationPermission } from '#app/features/notifications/local-notifications.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { defineTask, registerTask } from '#app/platform/background-tasks.ts'
import { loadProvider } from '#app/services/providers.ts'
import { createServerRounds } from './server-rounds.ts'
import { store } from './store.ts'

const minimumIntervalMinutes = 15
const migrationsWaitMs = 10_000
const serverBudgetMs = 20_000
const reconcileWaitMs = 20_000

/** Hides failures from the system, which would stop waking the app. */
const task = (area: string, work: () => Promise<unknown>) => async (): Promise<void> => {
  try {
    if (await migrationsCompletedWithin(migrationsWaitMs)) await work()
    else logger.debug(`[${area}] migrations not complete; skipping this cycle`)
  } catch (error) {
    logger.error(`[${area}] failed: ${errorText(error)}`)
  }
}

const visitServers = createServerRounds<Server>(
  async ({ uuid, provider }) => {
    const source = await loadProvider(provider)
    if ((await source?.canSync?.()) ?? true) await source?.sync(uuid, store.dispatch, { reconcileWaitMs })
  },
  ({ uuid }, error) => logger.warn(`[backgroundNewBookCheck] sync failed for ${uuid}: ${errorText(error)}`),
)

async function checkSerials(): Promise<void> {
  try {
    await (await import('#app/features/serials/check.ts')).runSerialsCheck('background', store.dispatch)
  } catch (error) {
    logger.warn(`[backgroundNewBookCheck] serials check failed: ${errorText(error)}`)
  }
}

export const checkForNewBooks = task('backgroundNewBookCheck', async () => {
  const { notifications, showPatreon, showRoyalRoad, serialsCheckInterval } = await getPreferences()
  if ((showPatreon || showRoyalRoad) && serialsCheckInterval !== 'open') await checkSerials()
  const { anyNewBook, bookOrbitRequests, bookOrbitMyRequests } = notifications
  if (!anyNewBook && !bookOrbitRequests && !bookOrbitMyRequests && !(await hasAnyNewBookSubscription()))
    return
  if (!(await hasNotificationPermission())) return
  const servers = (await getServers()).filter(
    ({ enabled, provider }) =>
      enabled === 'true' &&
      // A catalog is browsed and not synced
      provider !== 'opds_manual' &&
      // With its serials switched on, Patreon's posts have a check of their own
      !(showPatreon && provider === 'patreon_manual'),
  )
  beginNotificationBatch()
  try {
    await visitServers(servers, serverBudgetMs)
    await whenNewBooksEvaluated()
  } finally {
    await endNotificationBatch()
  }
})

/** Starts the next download while the app is in the background. */
export const advanceDownloads = task('backgroundDownloadAdvance', async () => {
  if (await countInFlightDownloads()) return
  const [next] = await getQueuedDownloads()
  if (!next) return
  const { allowed, reason } = canDownloadNow((await getPreferences()).network)
  if (!allowed) {
    logger.debug(`[backgroundDownloadAdvance] queue blocked by network policy: ${reason}`)
    return
  }
  const { bookUuid, format } = next
  logger.info(`[backgroundDownloadAdvance] starting next queued download ${bookUuid} (${format})`)
  void store.dispatch(
    bookDownloadEndpoints.endpoints.downloadBook.initiate({ bookUuid, format, silentPolicyBlock: true }),
  )
})

function startTask(name: string, run: () => Promise<void>) {
  defineTask(name, run)
  return registerTask(name, { minimumIntervalMinutes })
}
export const registerBackgroundNewBookCheckTask = () =>
  startTask('background-new-book-check', checkForNewBooks)
export const registerBackgroundDownloadAdvanceTask = () =>
  startTask('background-download-advance', advanceDownloads)
