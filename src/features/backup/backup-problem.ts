import { decodeJsonObject } from '#app/database/json-columns.ts'
import { keyValues } from '#app/platform/storage/key-value.ts'

const PROBLEM_KEY = 'backup.problem'

/** What went wrong with the last backup. The backup page shows it until the next one succeeds. */
type BackupProblem = {
  message: string
  /** The name of a backup that was made, but isn't in the cloud drive yet. */
  uncopied?: string
}

export async function getBackupProblem(): Promise<BackupProblem | null> {
  const stored = decodeJsonObject((await keyValues.get(PROBLEM_KEY)) ?? '')
  return typeof stored?.message === 'string' ? (stored as BackupProblem) : null
}

export const setBackupProblem = (problem: BackupProblem | null): Promise<void> =>
  problem ? keyValues.set(PROBLEM_KEY, JSON.stringify(problem)) : keyValues.remove(PROBLEM_KEY)
