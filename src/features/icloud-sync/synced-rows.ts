import { updatePreferences } from '#app/database/preferences.ts'
import { keyValues } from '#app/platform/storage/key-value.ts'

/** Where the sync notes each list's row as its last pass left it. */
export const SYNCED_LISTS_KEY = 'icloudListSyncedRows'

/**
 * Compared with the last pass, what a restore changed would look like edits of now. Without these notes the later edits of
 * other devices win, and what the backup lacks isn't taken for deleted.
 */
export async function noteRestoreForSync(): Promise<void> {
  await keyValues.remove(SYNCED_LISTS_KEY)
  await updatePreferences({ icloudStatusSyncState: {}, lastRestoreAt: Date.now() })
}
