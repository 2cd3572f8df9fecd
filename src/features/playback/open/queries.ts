import { db } from '#app/database/handles.ts'
import type { AudioFormat } from '#app/features/playback/track-records.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'
import { randomUUID } from '#app/platform/random.ts'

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

/** Does nothing when the book has a position: one that was written meanwhile wins. */
export async function insertFirstPosition(bookUuid: string, locator: Locator): Promise<void> {
  await db
    .insertInto('position')
    .values({ uuid: randomUUID(), bookUuid, locator: JSON.stringify(locator), timestamp: Date.now() })
    .onConflict((conflict) => conflict.column('bookUuid').doNothing())
    .execute()
}
