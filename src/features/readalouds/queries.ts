import { sql } from 'kysely'
import { insertIfParentsExist, logSkippedWrite, wroteRow } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'
import { readRow } from '#app/database/read-row.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { AudiobookManifest, Clip, PublicationManifest } from '#app/lib/publication/manifests.ts'
import { randomUUID } from '#app/platform/random.ts'

export type GeneratedReadaloud = {
  audioManifest: AudiobookManifest
  epubManifest: PublicationManifest
  positions: readonly Locator[]
  clips: readonly Clip[]
}

export const getReadaloudByBookUuid = (bookUuid: string) =>
  db.selectFrom('readaloud').selectAll().where('bookUuid', '=', bookUuid).executeTakeFirst()

export const getReadaloudSwapRequested = async (bookUuid: string): Promise<number | null> =>
  (await readRow('readaloud', { bookUuid }, 'swapRequestedAt'))?.swapRequestedAt ?? null

/** The readalouds that are here, but haven't replaced the separate downloads yet. */
export async function listPendingSwaps(): Promise<string[]> {
  const rows = await db
    .selectFrom('readaloud')
    .select('bookUuid')
    .where('swapRequestedAt', 'is not', null)
    .where('downloadStatus', '=', 'DOWNLOADED')
    .where('generated', '=', 'false')
    .execute()
  return rows.map(({ bookUuid }) => bookUuid)
}

/** Stores the finished chapters. Called after every narrated chapter. An existing row keeps its uuid. */
export async function markGeneratedReadaloudComplete(
  bookUuid: string,
  readaloud: GeneratedReadaloud,
): Promise<void> {
  const values = {
    audioManifest: JSON.stringify(readaloud.audioManifest),
    epubManifest: JSON.stringify(readaloud.epubManifest),
    positions: JSON.stringify(readaloud.positions),
    clips: JSON.stringify(readaloud.clips),
    status: 'ALIGNED',
    downloadStatus: 'DOWNLOADED',
    downloadProgress: 100,
    // Otherwise the clean-up would compare it with the server's files
    downloadedBytes: null,
    // The download limit measures it again, as it grows
    fileSizeBytes: null,
    updatedAt: new Date().toISOString(),
  } as const
  const generated = 'true'
  await db.transaction().execute(async (transaction) => {
    const updated = await transaction
      .updateTable('readaloud')
      // The server's readaloud gets its row back when this one is deleted
      .set({ ...values, generated, serverStatus: sql`iif(generated = 'true', server_status, status)` })
      .where('bookUuid', '=', bookUuid)
      .executeTakeFirst()
    if (updated.numUpdatedRows) return
    const inserted = await insertIfParentsExist(
      transaction,
      'readaloud',
      { uuid: randomUUID(), bookUuid, generated, ...values },
      [{ table: 'book', uuid: bookUuid }],
    ).executeTakeFirst()
    if (!wroteRow(inserted)) logSkippedWrite('upsertGeneratedReadaloud', 'book')
  })
}
