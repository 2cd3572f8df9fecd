import { errorText } from '#app/core/error-text.ts'
import { logger } from '#app/core/logger.ts'
import { db } from '#app/database/handles.ts'
import { nextQueuedDownload } from '#app/database/library/download-rows.ts'
import { migrationsCompletedWithin } from '#app/database/migrations-gate.ts'
import { getPreferences } from '#app/database/preferences.ts'
import type { TableRow } from '#app/database/schema.ts'
import { getServers } from '#app/database/servers.ts'
import { canDownloadNow } from '#app/core/network-policy.ts'
import { defineTask, registerTask } from '#app/platform/background-tasks.ts'
import { notificationsPermitted } from '#app/platform/notifications.ts'
import { newBookSyncs } from '#app/services/new-book-syncs.ts'
import { bookDownloadEndpoints } from '#app/store/api/book-downloads.ts'
import { store } from '#app/store/store.ts'
import { createServerRounds } from './server-rounds.ts'

const minimumIntervalMinutes = 15
const migrationsWaitMs = 10_000
const serverBudgetMs = 20_000

/** The system is told nothing of a failure: it would stop waking the app. */
function define(name: string, area: string, work: () => Promise<unknown>): void {
  defineTask(name, async () => {
    try {
      if (await migrationsCompletedWithin(migrationsWaitMs)) await work()
      else logger.debug(`[${area}] migrations not complete; skipping this cycle`)
    } catch (error) {
      logger.error(`[${area}] failed: ${errorText(error)}`)
    }
  })
}

const visitServers = createServerRounds<TableRow<'server'>>(
  async ({ uuid, provider }) => provider && newBookSyncs[provider]?.(uuid),
  ({ uuid }, error) => logger.warn(`[backgroundNewBookCheck] sync failed for ${uuid}: ${errorText(error)}`),
)
const hasSubscription = async () =>
  (await db.selectFrom('notificationSubscription').select('uuid').limit(1).executeTakeFirst()) !== undefined

async function checkForNewBooks(): Promise<void> {
  const { notifications, showPatreon } = await getPreferences()
  const { anyNewBook, bookOrbitRequests, bookOrbitMyRequests } = notifications
  if (!anyNewBook && !bookOrbitRequests && !bookOrbitMyRequests && !(await hasSubscription())) return
  if (!notificationsPermitted()) return
  const servers = (await getServers()).filter(
    // with its serials switched on, Patreon's posts have a check of their own
    ({ enabled, provider }) => enabled && !(showPatreon && provider === 'patreon_manual'),
  )
  await visitServers(servers, serverBudgetMs)
}

/** The next download starts though the reader is elsewhere. */
async function advanceDownloads(): Promise<void> {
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
}

const newBookCheck = 'background-new-book-check'
const downloadAdvance = 'background-download-advance'
define(newBookCheck, 'backgroundNewBookCheck', checkForNewBooks)
define(downloadAdvance, 'backgroundDownloadAdvance', advanceDownloads)

export const registerBackgroundNewBookCheckTask = () => registerTask(newBookCheck, { minimumIntervalMinutes })
export const registerBackgroundDownloadAdvanceTask = () =>
  registerTask(downloadAdvance, { minimumIntervalMinutes })
