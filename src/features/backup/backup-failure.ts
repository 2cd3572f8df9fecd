import { logger } from '#app/core/logging/logger.ts'
import { type ReportableError, reportableError } from '#app/core/reporting/reportable-error.ts'
import { BackupImportError } from './archive-format.ts'

export type BackupLocation = 'device' | 'icloud'

/** Returns the crash report for a failure, or null when the user can solve the problem. */
export function backupFailureError(
  op: string,
  store: BackupLocation,
  error: unknown,
): ReportableError | null {
  if (error instanceof BackupImportError) return null
  return reportableError('BackupFailed', error, {
    tags: { 'backup.op': op, 'backup.store': store === 'icloud' ? 'icloud' : 'local' },
  })
}

export function logBackupFailure(op: string, store: BackupLocation, error: unknown): void {
  const report = backupFailureError(op, store, error)
  if (report) logger.error(`[backup] ${op} failed`, report)
  else logger.warn(`[backup] ${op} failed: ${String(error)}`)
}
