import { logger } from '#app/core/logging/logger.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { getSavedBackupPassphrase } from '#app/features/icloud-sync/passphrase.ts'
import { listBackups } from './backup-folder.ts'
import { refreshDeviceBackups, refreshICloudBackups } from './backup-state.ts'
import { mirrorBackupToICloud } from './cloud/mirror.ts'
import { createBackup } from './create-backup.ts'
import { categoriesForBackup, normalizeBackupCategories } from './labels.ts'

const BACKUP_INTERVAL_MS = new Map([
  ['daily', 86_400_000],
  ['weekly', 604_800_000],
])

/** A backup dated far ahead was made while the clock was wrong, and postpones nothing. */
const isScheduledBackupDue = (schedule: string, newestBackupMs: number | undefined, nowMs: number): boolean =>
  Math.abs(nowMs - (newestBackupMs ?? 0)) >= (BACKUP_INTERVAL_MS.get(schedule) ?? Infinity)

let running = false

/** Makes a backup when one is due. Any other backup postpones it. Never throws. */
export async function runScheduledBackup(): Promise<void> {
  if (running) return
  running = true
  try {
    const preferences = await getPreferences()
    const schedule = preferences.metadataBackupSchedule
    if (!isScheduledBackupDue(schedule, (await listBackups())[0]?.createdAtMs, Date.now())) return
    const passphrase = await getSavedBackupPassphrase()
    const categories = categoriesForBackup(
      normalizeBackupCategories(preferences.backupCategories),
      !!passphrase,
    )
    if (!categories.length) return
    const backup = await createBackup(categories, {
      passphrase,
      retention: preferences.backupRetention,
      automatic: true,
    })
    logger.info(`[scheduledBackup] ran automatic ${schedule} backup (${categories.join(',')})`)
    await refreshDeviceBackups()
    if (!preferences.backupToICloud) return
    const { status } = await mirrorBackupToICloud(backup, preferences.icloudBackupRetention)
    if (status === 'uploaded') await refreshICloudBackups()
    else logger.warn(`[scheduledBackup] iCloud mirror did not complete: ${status}`)
  } catch (error) {
    logger.error(`[scheduledBackup] automatic backup failed: ${String(error)}`)
  } finally {
    running = false
  }
}
