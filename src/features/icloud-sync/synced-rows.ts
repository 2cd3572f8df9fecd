import { updatePreferences } from '#app/database/preferences.ts'
import { keyValues } from '#app/platform/storage/key-value.ts'

/** Where the sync notes each list's row as its last pass left it. */
export const SYNCED_LISTS_KEY = 'icloudListSyncedRows'

/**
 * After a restore: compared with the last pass, what the backup lacks would look deleted here, and its old statuses like
 * new ones. Without these notes, lists and statuses meet those of the cloud as for the first time.
 */
export async function forgetSyncedRows(): Promise<void> {
  await keyValues.remove(SYNCED_LISTS_KEY)
  await updatePreferences({ icloudListSyncedKeys: {}, icloudStatusSyncState: {} })
}
