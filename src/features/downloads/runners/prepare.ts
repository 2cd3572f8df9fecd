import { readAudiobookManifest } from '#app/core/files/archives.ts'
import { logger } from '#app/core/logging/logger.ts'
import {
  buildAudiobookManifest,
  closePublication,
  getOverlayAudioStarts,
  getPositions,
  openPublication,
} from '#app/core/native/native-player.ts'
import { db } from '#app/database/handles.ts'
import { insertFirstPosition } from '#app/database/positions/positions.ts'
import { giveRowToServer } from '#app/database/storage/download-rows.ts'
import { persistEmbeddedBookCover } from '#app/database/storage/embedded-covers.ts'
import { updateRows } from '#app/database/update-rows.ts'
import { findMissingFile } from '#app/features/downloads/verify-files.ts'
import { ExplainedError } from '#app/lib/errors/failure-code.ts'
import { buildReadaloudAudioToc, hasPlayableReadingOrder } from '#app/lib/publication/audio-toc.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'
import { parseLocalizedString } from '#app/lib/publication/publication-metadata.ts'
import { describeTarget, type DownloadJob, downloadStage, enterStage } from './download-job.ts'

/* Reads an unpacked download and stores on its row what the reader and the player need. */

export async function storeAudiobookManifest(bookUuid: string, manifest: AudiobookManifest): Promise<void> {
  await updateRows(db, 'audiobook', { bookUuid }, { manifest: JSON.stringify(manifest) })
}

async function requireFiles(job: DownloadJob, links: readonly { href: string }[] = []) {
  const missing = await findMissingFile(job, links)
  if (missing) throw new Error(`Incomplete download: the archive lacks ${missing}`)
}

export async function prepareAudiobook(job: DownloadJob, folder: string): Promise<void> {
  const { bookUuid } = job
  enterStage(job, 'reading_audiobook_manifest')
  const manifest = await readAudiobookManifest(folder).catch(() => null)
  if (!manifest || !hasPlayableReadingOrder(manifest))
    throw new ExplainedError('refused', "This book can't be opened: it has no tracks")
  await requireFiles(job, manifest.readingOrder)
  await storeAudiobookManifest(bookUuid, manifest)
  await persistEmbeddedBookCover(bookUuid, 'audiobook', manifest).catch((error: unknown) =>
    logger.warn(`[covers] embedded audiobook cover unavailable: ${String(error)}`),
  )
}

async function readNarration(
  job: DownloadJob,
  key: string,
  folder: string,
  toc: Parameters<typeof buildReadaloudAudioToc>[1],
) {
  enterStage(job, 'building_audiobook_manifest')
  downloadStage(job, 'manifest')
  const audio = await buildAudiobookManifest(key, folder)
  enterStage(job, 'reading_overlay_clips')
  downloadStage(job, 'clips')
  if (!hasPlayableReadingOrder(audio))
    throw new ExplainedError('refused', "This book can't be opened: it has no narration")
  if (audio.toc?.length) return audio
  const { starts } = await getOverlayAudioStarts(key)
  const built = buildReadaloudAudioToc(audio.readingOrder, toc, starts)
  return built.length ? { ...audio, toc: built } : audio
}

/**
 * A damaged archive whose files were partly recovered (`salvaged`) must have all its chapters and tracks. A sound
 * archive isn't checked.
 */
export async function preparePublication(
  job: DownloadJob,
  folder: string,
  { salvaged = false } = {},
): Promise<void> {
  const { bookUuid, format } = job
  const start = Date.now()
  // The book's uuid alone isn't enough: its other format may be open in the reader, or being prepared too
  const key = `${bookUuid}:${format}`
  try {
    enterStage(job, 'opening_publication')
    downloadStage(job, 'opening')
    const publication = await openPublication(key, folder)
    await job.checkTitle?.(parseLocalizedString(publication.metadata.title))
    const audio = format === 'readaloud' ? await readNarration(job, key, folder, publication.toc) : null
    if (salvaged) await requireFiles(job, [...publication.readingOrder, ...(audio?.readingOrder ?? [])])
    enterStage(job, 'reading_positions')
    downloadStage(job, 'positions')
    const locators = await getPositions(key)
    logger.info(`${job.logPrefix} prepared ${describeTarget(job)} in ${Date.now() - start} ms`)

    const manifest = JSON.stringify(publication)
    const positions = JSON.stringify(locators)
    if (audio)
      await db.transaction().execute(async (transaction) => {
        await giveRowToServer(transaction, bookUuid)
        await transaction
          .updateTable('readaloud')
          .set({ epubManifest: manifest, audioManifest: JSON.stringify(audio), clips: null, positions })
          .where('bookUuid', '=', bookUuid)
          .execute()
      })
    else await db.updateTable('ebook').set({ manifest, positions }).where('bookUuid', '=', bookUuid).execute()

    downloadStage(job, 'cover')
    await persistEmbeddedBookCover(bookUuid, format, publication).catch((error: unknown) =>
      logger.warn(`[covers] embedded download cover unavailable: ${String(error)}`),
    )
    if (locators[0]) await insertFirstPosition(bookUuid, locators[0])
  } finally {
    await closePublication(key)
  }
}
