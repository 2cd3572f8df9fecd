import { db } from '#app/database/handles.ts'
import type { AudioFormat } from '#app/features/playback/track-records.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'

export async function storeAudioManifest(
  bookUuid: string,
  format: AudioFormat,
  manifest: AudiobookManifest,
): Promise<void> {
  const json = JSON.stringify(manifest)
  if (format === 'audiobook')
    await db.updateTable('audiobook').set({ manifest: json }).where('bookUuid', '=', bookUuid).execute()
  else
    await db.updateTable('readaloud').set({ audioManifest: json }).where('bookUuid', '=', bookUuid).execute()
}
