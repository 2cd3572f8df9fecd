import { db } from '#app/database/handles.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'

/** Stores the manifest for streaming an audiobook. One that was downloaded meanwhile keeps its own. */
export const storeStreamManifest = (bookUuid: string, manifest: AudiobookManifest) =>
  db
    .updateTable('audiobook')
    .set({ manifest: JSON.stringify(manifest), chaptersSyncedAt: Date.now() })
    .where('bookUuid', '=', bookUuid)
    .where('downloadStatus', '<>', 'DOWNLOADED')
    .execute()
