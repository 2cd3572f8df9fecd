import { sumBy } from 'es-toolkit/math'
import { logger } from '#app/core/logging/logger.ts'
import { db } from '#app/database/handles.ts'
import { downloadFailureReason, isDownloadActive } from '#app/features/library/download-status.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { getRequestedFormats } from './create-downloads.ts'
import type { CreateJob } from './create-jobs.ts'
import type { ServerBookFacts } from './create-machine.ts'
import { UPLOAD_FORMATS } from './create-plan.ts'
import { hasServerFile, refreshServerBook } from './server-book.ts'

/** The local copies whose files the job uploads, the ebook first. */
export const holdersOf = (job: CreateJob) =>
  UPLOAD_FORMATS.flatMap((format) => {
    const bookUuid = job[`${format}HolderUuid`]
    return bookUuid ? [{ bookUuid, format }] : []
  })

const readHolders = (job: CreateJob) =>
  Promise.all(
    holdersOf(job).map(async (holder) => ({
      holder,
      row: await db
        .selectFrom(holder.format)
        .select(['downloadStatus', 'downloadProgress', 'downloadLastError', 'fileSizeBytes'])
        .where('bookUuid', '=', holder.bookUuid)
        .executeTakeFirst(),
    })),
  )

export const jobUploadBytes = async (job: CreateJob): Promise<number> =>
  sumBy(await readHolders(job), ({ row }) => row?.fileSizeBytes ?? 0)

export async function localFacts(job: CreateJob) {
  const all = await readHolders(job)
  const missing = all.filter(({ row }) => row?.downloadStatus !== 'DOWNLOADED')
  const percentLeft = sumBy(missing, ({ row }) => 100 - (row?.downloadProgress ?? 0))
  const requested = missing.length ? await getRequestedFormats(job) : new Set()
  const idle = missing.filter(({ row }) => !isDownloadActive(row?.downloadStatus))
  // A copy that was deleted will never be downloaded, and one whose download has ended was asked for already
  const failed = idle.find(({ row, holder }) => !row || requested.has(holder.format))
  return {
    missing: missing.map(({ holder }) => holder),
    pending: idle.map(({ holder }) => holder),
    failed: failed !== undefined,
    /** For the user; null when it isn't known. */
    failureReason: downloadFailureReason(failed?.row?.downloadLastError),
    progress: all.length ? 1 - percentLeft / (all.length * 100) : 1,
  }
}

/**
 * Reads the state of the server's book, and stores the book in the library. Returns null when the server can't be
 * reached.
 */
export async function serverFacts(dispatch: AppDispatch, job: CreateJob): Promise<ServerBookFacts | null> {
  try {
    const book = await refreshServerBook(dispatch, job.serverUuid, job.targetServerBookUuid)
    return {
      hasEbook: hasServerFile(book, 'ebook'),
      hasAudiobook: hasServerFile(book, 'audiobook'),
      readaloudStatus: book?.readaloud?.status ?? null,
      stage: book?.readaloud?.currentStage ?? null,
      stageProgress: book?.readaloud?.stageProgress ?? null,
      queuePosition: book?.readaloud?.queuePosition ?? null,
    }
  } catch (error) {
    logger.warn(`[readaloud-create] server check failed: ${syncErrorMessage(error)}`)
    return null
  }
}
