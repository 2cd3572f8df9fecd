import { logger } from '#app/core/logging/logger.ts'
import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { getSavedBackupPassphrase } from '#app/features/icloud-sync/passphrase.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'
import { DEVICE } from '#app/platform/system.ts'
import { listBackups } from './backup-folder.ts'
import { getBackupProblem, setBackupProblem } from './backup-problem.ts'
import { refreshDeviceBackups } from './backup-state.ts'
import { copyBackupToCloud } from './cloud/copy-backup.ts'
import { createBackup } from './create-backup.ts'
import { categoriesForBackup, normalizeBackupCategories } from './labels.ts'

const SEE_PAGE = 'See Settings → Sync & Notifications → Backup & Restore.'
const BACKUP_INTERVAL_MS = new Map([
  ['daily', 86_400_000],
  ['weekly', 604_800_000],
])

/** A backup that seems to be made in the future, by a wrong clock, postpones nothing. */
const isScheduledBackupDue = ({
  schedule,
  newestBackupMs,
  nowMs,
}: {
  schedule: string
  newestBackupMs: number | null
  nowMs: number
}): boolean => hasPassed(BACKUP_INTERVAL_MS.get(schedule) ?? Infinity, newestBackupMs, nowMs)

async function createDueBackup(schedule: string, preferences: GlobalPreferences) {
  const passphrase = await getSavedBackupPassphrase()
  const categories = categoriesForBackup(
    normalizeBackupCategories(preferences.backupCategories),
    !!passphrase,
  )
  if (!categories.length) return null
  const backup = await createBackup(categories, {
    passphrase,
    retention: preferences.backupRetention,
    automatic: true,
  })
  logger.info(`[scheduledBackup] ran automatic ${schedule} backup (${categories.join(',')})`)
  return backup
}

let running = false
/** Whether this run of the app has shown the notice that automatic backups fail. */
let isFailureAnnounced = false

/**
 * Makes a backup when one is due. Any other backup postpones it. Returns a notice for the user if that fails, or null.
 * Never throws.
 */
export async function runScheduledBackup(): Promise<string | null> {
  if (running) return null
  running = true
  try {
    const preferences = await getPreferences()
    const schedule = preferences.metadataBackupSchedule
    const [backups, before] = await Promise.all([listBackups(), getBackupProblem()])
    const newestBackupMs = backups[0]?.createdAtMs ?? null
    const isDue = isScheduledBackupDue({ schedule, newestBackupMs, nowMs: Date.now() })
    const backup = isDue
      ? await createDueBackup(schedule, preferences)
      : backups.find(({ name }) => name === before?.uncopied)
    if (!backup) return null
    const reason = await copyBackupToCloud(backup, preferences)
    await refreshDeviceBackups()
    isFailureAnnounced = false
    if (!reason) return null
    logger.warn(`[scheduledBackup] iCloud mirror did not complete: ${reason}`)
    // The cloud drive may be away for a moment, so only the second backup in a row that stays here is announced
    return isDue && before?.uncopied ? `Your last backups are only on this ${DEVICE}. ${SEE_PAGE}` : null
  } catch (error) {
    logger.error(`[scheduledBackup] automatic backup failed: ${String(error)}`)
    const message = `The last automatic backup failed. ${syncErrorMessage(error)}`
    await setBackupProblem({ message }).catch(() => {})
    await refreshDeviceBackups()
    const isNews = !isFailureAnnounced
    isFailureAnnounced = true
    return isNews ? `Your automatic backup failed. ${SEE_PAGE}` : null
  } finally {
    running = false
  }
}
