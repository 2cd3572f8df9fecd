import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import type { BackupEntry } from '#app/features/backup/backup-folder.ts'
import { setBackupProblem } from '#app/features/backup/backup-problem.ts'
import { refreshICloudBackups } from '#app/features/backup/backup-state.ts'
import { isICloudSyncAvailable } from '#app/platform/cloud.ts'
import { DEVICE } from '#app/platform/system.ts'
import { mirrorBackupToICloud } from './mirror.ts'

/**
 * Copies a new backup to the cloud drive, if there is one and the user wants it. Returns null, or why that failed: then the
 * backup page says so, and automatic backups try it again.
 */
export async function copyBackupToCloud(
  backup: BackupEntry,
  { backupToICloud, icloudBackupRetention }: GlobalPreferences,
): Promise<string | null> {
  const noteMissing = (reason: string) =>
    setBackupProblem({
      message: `The last backup is only on this ${DEVICE}.${reason}`,
      uncopied: backup.name,
    })
  let reason = null
  // The switch travels with the settings, also to computers without a shared folder
  if (backupToICloud && isICloudSyncAvailable()) {
    // The app may be closed during the copy
    await noteMissing('')
    reason = await mirrorBackupToICloud(backup, icloudBackupRetention)
    await refreshICloudBackups()
  }
  await (reason ? noteMissing(` ${reason}`) : setBackupProblem(null))
  return reason
}
