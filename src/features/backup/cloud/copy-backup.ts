import { capitalize } from 'es-toolkit/string'
import { backupFailureText } from '#app/features/backup/backup-failure.ts'
import type { BackupEntry } from '#app/features/backup/backup-folder.ts'
import { setBackupProblem } from '#app/features/backup/backup-problem.ts'
import { refreshICloudBackups } from '#app/features/backup/backup-state.ts'
import { CLOUD_DRIVE, DEVICE } from '#app/platform/system.ts'
import { mirrorBackupToICloud } from './mirror.ts'

/**
 * Copies a new backup to the cloud drive. Returns null, or why that failed: then the backup page says so, and automatic
 * backups try it again.
 */
export async function copyBackupToCloud(backup: BackupEntry, keep: number): Promise<string | null> {
  const result = await mirrorBackupToICloud(backup, keep)
  await refreshICloudBackups()
  let reason: string | null = null
  if (result.status === 'failed') reason = backupFailureText(result.message)
  if (result.status === 'unavailable') reason = `${capitalize(CLOUD_DRIVE)} can't be reached.`
  await setBackupProblem(
    reason
      ? { message: `The last backup is only on this ${DEVICE}. ${reason}`, uncopied: backup.name }
      : null,
  )
  return reason
}
