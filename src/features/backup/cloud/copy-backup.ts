import { capitalize } from 'es-toolkit/string'
import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import type { BackupEntry } from '#app/features/backup/backup-folder.ts'
import { setBackupProblem } from '#app/features/backup/backup-problem.ts'
import { refreshICloudBackups } from '#app/features/backup/backup-state.ts'
import { isICloudSyncAvailable } from '#app/platform/cloud.ts'
import { CLOUD_DRIVE, DEVICE } from '#app/platform/system.ts'
import { mirrorBackupToICloud } from './mirror.ts'

async function copy(backup: BackupEntry, keep: number): Promise<string | null> {
  const result = await mirrorBackupToICloud(backup, keep)
  await refreshICloudBackups()
  if (result.status === 'unavailable') return `${capitalize(CLOUD_DRIVE)} can't be reached.`
  return result.status === 'failed' ? result.message : null
}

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
  // The switch travels with the settings, also to computers without a shared folder
  const isWanted = backupToICloud && isICloudSyncAvailable()
  // The app may be closed during the copy
  if (isWanted) await noteMissing('')
  const reason = isWanted ? await copy(backup, icloudBackupRetention) : null
  await (reason ? noteMissing(` ${reason}`) : setBackupProblem(null))
  return reason
}
