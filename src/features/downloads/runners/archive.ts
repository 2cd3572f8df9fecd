import { extractArchive } from '#app/core/files/archives.ts'
import {
  earlierArchiveUrl,
  getLocalBookArchiveUrl,
  getLocalBookExtractedUrl,
  getReplacedRecordingUrl,
  hasBookStorageInfo,
} from '#app/core/files/storage-layout.ts'
import { logger } from '#app/core/logging/logger.ts'
import { closePublicationIn } from '#app/core/native/native-player.ts'
import { db } from '#app/database/handles.ts'
import { type DownloadTarget, getFormatSizes, targetKey } from '#app/database/storage/download-budget.ts'
import { markRestored } from '#app/features/downloads/queries.ts'
import { getRecording } from '#app/features/narration/queries.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { failureCodeOf } from '#app/lib/errors/failure-code.ts'
import { isFinalUnpackError } from '#app/lib/files/archive-limits.ts'
import { files } from '#app/platform/storage/files.ts'
import { describeTarget, type DownloadJob, downloadStage, enterStage } from './download-job.ts'
import { prepareAudiobook, preparePublication } from './prepare.ts'
import { downloadFileCrossPlatform, fileSize, requireSuccess, type Transfer } from './transfer.ts'

/* Downloads a format that comes as one archive: an EPUB, or an audiobook's ZIP with its manifest. */

type ArchiveRequest = Pick<Transfer, 'url' | 'headers' | 'auth' | 'namedBy'>

const archiveOf = ({ bookUuid, format }: DownloadTarget) => getLocalBookArchiveUrl(bookUuid, format)
const secondsSince = (start: number) => ((Date.now() - start) / 1000).toFixed(1)

/** Deletes the archive and its partial file. Needed when the server's file is known to have changed. */
export async function deleteArchive(target: DownloadTarget): Promise<void> {
  for (const path of [archiveOf(target), `${archiveOf(target)}.part`])
    await files.deleteAsync(path, { idempotent: true })
}

/** Makes room for a new edition. The book's files stay until that is here. */
export const setArchiveAside = async (target: DownloadTarget): Promise<void> => {
  const archive = archiveOf(target)
  if (await files.exists(archive)) await files.moveAsync({ from: archive, to: earlierArchiveUrl(archive) })
  await deleteArchive(target)
}

const isRecording = async ({ bookUuid, format }: DownloadTarget) =>
  format === 'readaloud' && (await getRecording(bookUuid)) !== undefined

async function setRecordingAside(folder: string, aside: string): Promise<void> {
  // It is there already when an earlier attempt was interrupted
  if (!(await files.exists(aside)) && (await files.exists(folder)))
    await files.moveAsync({ from: folder, to: aside })
}

/** Whether a download is to replace an earlier edition, or audio that was generated here. */
export const hasEarlierFiles = async (target: DownloadTarget): Promise<boolean> =>
  hasBookStorageInfo(target.bookUuid) &&
  ((await isRecording(target)) || (await files.exists(earlierArchiveUrl(archiveOf(target)))))

/**
 * Brings back what a download was to replace, when that fails or is cancelled: an earlier edition, or audio that was
 * generated here. Returns false when there is nothing.
 */
export async function restoreEarlierFiles(target: DownloadTarget): Promise<boolean> {
  const { bookUuid, format } = target
  if (!(await hasEarlierFiles(target))) return false
  if (await isRecording(target)) {
    const aside = getReplacedRecordingUrl(bookUuid)
    if (await files.exists(aside))
      await files.moveAsync({ from: aside, to: getLocalBookExtractedUrl(bookUuid, format) })
    await deleteArchive(target)
    return markRestored(target)
  }
  const archive = archiveOf(target)
  await deleteArchive(target)
  await files.moveAsync({ from: earlierArchiveUrl(archive), to: archive })
  // The new edition may have replaced a part of the unpacked files
  return (await unpackAgain(target)) && markRestored(target)
}

/** Downloads the archive and replaces an existing one. */
export async function fetchArchive(
  job: DownloadJob,
  { headers, ...request }: ArchiveRequest,
  stage = 'downloading_archive',
): Promise<void> {
  const start = Date.now()
  job.stage = stage
  downloadStage(job, 'fetching')
  const status = await downloadFileCrossPlatform(job, {
    ...request,
    headers: { ...(job.format === 'audiobook' && { Accept: 'application/audiobook+zip' }), ...headers },
    destPath: archiveOf(job),
    expectedBytes: (await getFormatSizes([job.bookUuid])).get(targetKey(job)),
    onProgress: (fraction) => job.reportProgress(fraction * 100),
  })
  requireSuccess(status, `Server returned HTTP ${status} for book ${describeTarget(job)}`)
  downloadStage(job, 'fetched')
  const bytes = await fileSize(archiveOf(job))
  logger.info(
    `${job.logPrefix} transfer complete for ${describeTarget(job)} in ${secondsSince(start)}s (${bytes} bytes)`,
  )
}

/**
 * Unpacks the archive and stores the format's manifests. Deletes an archive that isn't a valid book, so that it is
 * downloaded again.
 */
export async function installArchive(job: DownloadJob): Promise<void> {
  const start = Date.now()
  const folder = getLocalBookExtractedUrl(job.bookUuid, job.format)
  const aside = getReplacedRecordingUrl(job.bookUuid)
  job.stage = 'preparing_extracted_directory'
  if (await isRecording(job)) await setRecordingAside(folder, aside)
  await files.deleteAsync(folder, { idempotent: true })
  await files.makeDirectoryAsync(folder, { intermediates: true })
  try {
    enterStage(job, 'extracting_archive')
    downloadStage(job, 'unpacking')
    const extractor = await extractArchive(archiveOf(job), folder, (fraction) =>
      job.reportProgress(95 + Math.floor(fraction * 4)),
    )
    downloadStage(job, 'unpacked')
    logger.info(`${job.logPrefix} extraction complete for ${describeTarget(job)} in ${secondsSince(start)}s`)
    await (job.format === 'audiobook'
      ? prepareAudiobook(job, folder)
      : preparePublication(job, folder, { salvaged: extractor === 'script' }))
    // The book's page may hold the earlier edition open
    await closePublicationIn(job.bookUuid, folder)
    await files.deleteAsync(earlierArchiveUrl(archiveOf(job)), { idempotent: true })
    if (job.format === 'readaloud') await files.deleteAsync(aside, { idempotent: true })
  } catch (error) {
    await Promise.allSettled([deleteArchive(job), files.deleteAsync(folder, { idempotent: true })])
    // No server was asked, so the file is to blame
    const isDamaged = error instanceof Error && failureCodeOf(error) === 'unreachable'
    throw isDamaged ? Object.assign(error, { failureCode: 'damaged' }) : error
  }
}

/**
 * Unpacks a book's stored archive once more when its unpacked files are missing. Returns false without an archive, or when
 * it is damaged. Throws when the disk has no room.
 */
export async function unpackAgain(target: DownloadTarget): Promise<boolean> {
  const { bookUuid, format } = target
  if (!(await fileSize(archiveOf(target)))) return false
  const folder = getLocalBookExtractedUrl(bookUuid, format)
  try {
    await extractArchive(archiveOf(target), folder)
    // The book's page may have opened what was left of it, and counted its pages
    await closePublicationIn(bookUuid, folder)
    if (format !== 'audiobook')
      await db.updateTable(format).set({ positions: null }).where('bookUuid', '=', bookUuid).execute()
    return true
  } catch (error) {
    if (isFinalUnpackError(error)) throw error
    logger.warn(`The archive of ${describeTarget(target)} could not be unpacked again`, errorText(error))
    return false
  }
}

/** Downloads and installs the archive. One that an earlier attempt downloaded completely is used as it is. */
export async function downloadArchive(job: DownloadJob, request: ArchiveRequest): Promise<void> {
  const size = await fileSize(archiveOf(job))
  if (size)
    logger.info(
      `${job.logPrefix} archive already on disk for ${describeTarget(job)} (${size} bytes), skipping transfer, extracting`,
    )
  else await fetchArchive(job, request)
  await installArchive(job)
}
