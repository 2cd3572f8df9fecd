import { errorText } from '#app/lib/error-text.ts'
import { logger } from '#app/core/logging/logger.ts'
import { db } from '#app/database/handles.ts'
import { nextQueuedDownload } from '#app/database/storage/download-rows.ts'
import { migrationsCompletedWithin } from '#app/database/connection/migrations-gate.ts'
import { getPreferences } from '#app/database/preferences.ts'
import type { TableRow } from '#app/database/schema.ts'
import { getServers } from '#app/database/servers/servers.ts'
import { canDownloadNow } from '#app/core/network-policy.ts'
import { defineTask, registerTask } from '#app/platform/background-tasks.ts'
import { notificationsPermitted } from '#app/platform/notifications.ts'
import { newBookCheck } from './new-book-check.ts'
import { bookDownloadEndpoints } from '#app/features/downloads/endpoints.ts'
import { store } from './store.ts'
import { createServerRounds } from './server-rounds.ts'

const minimumIntervalMinutes = 15
const migrationsWaitMs = 10_000
const serverBudgetMs = 20_000

/** The system is told nothing of a failure: it would stop waking the app. */
const task = (area: string, work: () => Promise<unknown>) => async (): Promise<void> => {
  try {
    if (await migrationsCompletedWithin(migrationsWaitMs)) await work()
    else logger.debug(`[${area}] migrations not complete; skipping this cycle`)
  } catch (error) {
    logger.error(`[${area}] failed: ${errorText(error)}`)
  }
}

const visitServers = createServerRounds<TableRow<'server'>>(
  async ({ uuid, provider }) => provider && newBookCheck.servers[provider]?.(uuid),
  ({ uuid }, error) => logger.warn(`[backgroundNewBookCheck] sync failed for ${uuid}: ${errorText(error)}`),
)
const hasSubscription = async () =>
  (await db.selectFrom('notificationSubscription').select('uuid').limit(1).executeTakeFirst()) !== undefined

export const checkForNewBooks = task('backgroundNewBookCheck', async () => {
  const { notifications, showPatreon, showRoyalRoad, serialsCheckInterval } = await getPreferences()
  if ((showPatreon || showRoyalRoad) && serialsCheckInterval !== 'open')
    await newBookCheck.serials?.().catch((error: unknown) => {
      logger.warn(`[backgroundNewBookCheck] serials check failed: ${errorText(error)}`)
    })
  const { anyNewBook, bookOrbitRequests, bookOrbitMyRequests } = notifications
  if (!anyNewBook && !bookOrbitRequests && !bookOrbitMyRequests && !(await hasSubscription())) return
  if (!notificationsPermitted()) return
  const servers = (await getServers()).filter(
    // with its serials switched on, Patreon's posts have a check of their own
    ({ enabled, provider }) => enabled === 'true' && !(showPatreon && provider === 'patreon_manual'),
  )
  const post = newBookCheck.gather?.()
  await visitServers(servers, serverBudgetMs)
  await post?.()
})

/** The next download starts though the reader is elsewhere. */
export const advanceDownloads = task('backgroundDownloadAdvance', async () => {
  const next = await nextQueuedDownload()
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

const newBooks = 'background-new-book-check'
const downloadAdvance = 'background-download-advance'
defineTask(newBooks, checkForNewBooks)
defineTask(downloadAdvance, advanceDownloads)

export const registerBackgroundNewBookCheckTask = () => registerTask(newBooks, { minimumIntervalMinutes })
export const registerBackgroundDownloadAdvanceTask = () =>
  registerTask(downloadAdvance, { minimumIntervalMinutes })
