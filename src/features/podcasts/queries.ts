import { logger } from '#app/core/logging/logger.ts'
import { getLocalBookFileUrl } from '#app/core/files/storage-layout.ts'
import { files } from '#app/platform/storage/files.ts'
import { db } from '#app/database/handles.ts'
import type { TableRow } from '#app/database/schema.ts'

/** Null for a book that is no podcast. */
export async function getPodcast(bookUuid: string): Promise<TableRow<'podcast'> | null> {
  const show = await db.selectFrom('podcast').selectAll().where('bookUuid', '=', bookUuid).executeTakeFirst()
  return show ?? null
}

/** Episodes that are here stay, and the show counts as downloaded while there are any. */
export async function cancelShowDownload(bookUuid: string): Promise<void> {
  const wanted = await db
    .selectFrom('podcastEpisode')
    .select('localFilename')
    .where('bookUuid', '=', bookUuid)
    .where('downloadStatus', '=', 'WANTED')
    .execute()
  for (const { localFilename } of wanted)
    try {
      await files.deleteAsync(getLocalBookFileUrl(bookUuid, 'audiobook', localFilename), { idempotent: true })
    } catch (error) {
      logger.warn('[podcasts] could not delete a partial episode', error)
    }
  await db.transaction().execute(async (transaction) => {
    await transaction
      .updateTable('podcastEpisode')
      .set({ downloadStatus: 'NONE', downloadOrigin: null })
      .where('bookUuid', '=', bookUuid)
      .where('downloadStatus', '=', 'WANTED')
      .execute()
    const downloaded = await transaction
      .selectFrom('podcastEpisode')
      .select('episodeId')
      .where('bookUuid', '=', bookUuid)
      .where('downloadStatus', '=', 'DOWNLOADED')
      .limit(1)
      .executeTakeFirst()
    await transaction
      .updateTable('audiobook')
      .set(
        downloaded
          ? { downloadStatus: 'DOWNLOADED', downloadProgress: 100 }
          : { downloadStatus: 'NONE', downloadProgress: 0 },
      )
      .where('bookUuid', '=', bookUuid)
      .execute()
  })
}
