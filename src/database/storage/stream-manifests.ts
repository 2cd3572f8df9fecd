import { db } from '#app/database/handles.ts'
import type { AudiobookManifest, PublicationManifest } from '#app/lib/publication/manifests.ts'

/** Stores the manifest for streaming an audiobook. A downloaded one keeps its own. */
export const storeStreamManifest = (bookUuid: string, manifest: AudiobookManifest) =>
  db
    .updateTable('audiobook')
    .set({ manifest: JSON.stringify(manifest), chaptersSyncedAt: Date.now() })
    .where('bookUuid', '=', bookUuid)
    .where('downloadStatus', '<>', 'DOWNLOADED')
    .execute()

/** Stores the chapters of a readaloud that is streamed. Audio made on this device keeps its own text. */
export const storeStreamedText = (bookUuid: string, manifest: PublicationManifest) =>
  db
    .updateTable('readaloud')
    .set({ epubManifest: JSON.stringify(manifest) })
    .where('bookUuid', '=', bookUuid)
    .where('downloadStatus', '<>', 'DOWNLOADED')
    .where('generated', '<>', 'true')
    .execute()
