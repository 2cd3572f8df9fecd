/*
 * Inserts one preference, `network`, which groups the settings for sync, downloads and streaming,
 * so `down` has a single name to delete.
 */
import { deletePreferences, insertPreferences } from '#app/database/migrations/preference-rows.ts'
import type { Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) =>
  insertPreferences(db, {
    network: {
      autoSyncOnHomeOpen: true,
      wifiOnlySync: false,
      wifiOnlyDownloads: false,
      cellularStreaming: 'allow',
    },
  })
export const down = (db: Handle) => deletePreferences(db, 'network')
