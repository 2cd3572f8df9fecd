import { logger } from '#app/core/logging/logger.ts'
import { hasSavedBackupPassphrase } from '#app/features/icloud-sync/passphrase.ts'
import { sharedValue } from '#app/ui/hooks/shared-value.ts'
import { type BackupEntry, listBackups } from './backup-folder.ts'
import { getBackupProblem } from './backup-problem.ts'
import { type ICloudBackupEntry, listICloudBackups } from './cloud/mirror.ts'
import { countPendingRestoreRows } from './pending-rows.ts'
import type { BackupProgress } from './progress.ts'

type BackupState = {
  /** Newest first; null until loaded. */
  device: BackupEntry[] | null
  icloud: ICloudBackupEntry[]
  hasPassphrase: boolean
  pendingRowCount: number
  /** Says what went wrong with the last backup. */
  problem: string | null
  busy: boolean
  progress: BackupProgress | null
}

/**
 * The state of the backup pages. Kept outside the screens, so that all of them show a running action, even after the
 * one that started it is closed.
 */
const state = sharedValue<BackupState>({
  device: null,
  icloud: [],
  hasPassphrase: false,
  pendingRowCount: 0,
  problem: null,
  busy: false,
  progress: null,
})

export const useBackupState = state.useValue
export const setBackupState = (change: Partial<BackupState>): void =>
  state.set({ ...state.read(), ...change })

export async function refreshDeviceBackups(): Promise<void> {
  try {
    const [device, hasPassphrase, pendingRowCount, problem] = await Promise.all([
      listBackups(),
      hasSavedBackupPassphrase(),
      countPendingRestoreRows(),
      getBackupProblem(),
    ])
    setBackupState({ device, hasPassphrase, pendingRowCount, problem: problem?.message ?? null })
  } catch (error) {
    logger.error(`[backup] list failed: ${String(error)}`)
    setBackupState({ device: state.read().device ?? [] })
  }
}

export const refreshICloudBackups = async (): Promise<void> =>
  setBackupState({ icloud: await listICloudBackups() })
