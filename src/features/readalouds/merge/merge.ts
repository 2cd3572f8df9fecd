import { sumBy } from 'es-toolkit/math'
import { delay } from 'es-toolkit/promise'
import { logger } from '#app/core/logging/logger.ts'
import { nativePlayer } from '#app/core/native/native-player.ts'
import type { BookRow } from '#app/database/books/book-query.ts'
import { getBookByServerBookUuid } from '#app/database/books/lookups.ts'
import { getBookUploadAssets } from '#app/database/books/upload-assets.ts'
import { getBook } from '#app/database/entries/entry-books.ts'
import { holdFiles } from '#app/database/storage/kept-books.ts'
import { uploadWithSessionRenewal } from '#app/features/readalouds/upload/upload.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'
import { activateKeepAwake, deactivateKeepAwake } from '#app/platform/keep-awake.ts'
import { isStorytellerBook } from '#app/services/storyteller/book-record.ts'
import { sendUploadIdentifiers } from '#app/services/storyteller/identifier-write.ts'
import { requestServer } from '#app/services/storyteller/request.ts'
import { serverApi } from '#app/services/storyteller/server-api.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { finalizeMerge, type MergeReport } from './finalize.ts'
import { getMergeFormats } from './formats.ts'
import { buildMergePayload } from './payload.ts'
import {
  computeAverageLatencyMs,
  computeEtaSeconds,
  computeSpeedBps,
  type MergeUploadStats,
  pushLatencySample,
  pushSpeedSample,
  type SpeedSample,
} from './upload-stats.ts'

const KEEP_AWAKE_TAG = 'merge-upload'
const STATS_INTERVAL_MS = 200
const POLL = { firstMs: 5000, growth: 1.5, longestMs: 30_000, budgetMs: 600_000 }
const LOCAL_WAIT = { stepMs: 250, limitMs: 8000 }

export const MERGE_STAGES = ['review', 'upload', 'merging', 'finalize', 'done'] as const
export type MergeFlowState = {
  stage: (typeof MERGE_STAGES)[number]
  error: string | null
  uploadStats: MergeUploadStats | null
  pollingAttempt: number
  report: MergeReport | null
  stoppedPlayback: boolean
  mergedBookUuid: string | null
}
type MergeRun = {
  dispatch: AppDispatch
  sourceBooks: readonly BookRow[]
  serverUuid: string
  playingBookUuid: () => string | null | undefined
  publish: (change: Partial<MergeFlowState>) => void
  /** Stops the run, but only until the server is asked to merge. */
  signal: AbortSignal
}

/** Uploads every downloaded format of each copy, with that copy's uuid as the book's id. */
async function uploadCopies({ dispatch, sourceBooks, serverUuid, publish, signal }: MergeRun): Promise<void> {
  const uploads = []
  for (const book of sourceBooks)
    for (const format of getMergeFormats(book)) {
      const assets = await getBookUploadAssets(book.uuid, format)
      const kind = format === 'audiobook' ? ('audio' as const) : ('epub' as const)
      const label = `${book.title}, ${kind === 'audio' ? 'audiobook' : 'ebook'}`
      uploads.push(
        ...assets.map((file) => ({ file, kind, label, bookUuid: book.uuid, totalFiles: assets.length })),
      )
    }
  logger.warn(`[merge-upload] starting ${uploads.length} upload(s)`)

  const bytesTotal = sumBy(uploads, ({ file }) => file.size)
  let finishedBytes = 0
  let latencies: number[] = []
  for (const [index, { label, ...upload }] of uploads.entries()) {
    let samples: SpeedSample[] = []
    let publishedAt = 0
    const before = finishedBytes
    const publishStats = (sent: number) => {
      publishedAt = Date.now()
      const bytesUploaded = before + sent
      const speedBps = computeSpeedBps(samples)
      publish({
        uploadStats: {
          overallPercent: Math.min(100, (bytesUploaded * 100) / bytesTotal),
          currentFileIndex: index + 1,
          totalFiles: uploads.length,
          currentFileLabel: label,
          bytesUploaded,
          bytesTotal,
          speedBps,
          etaSeconds: computeEtaSeconds(speedBps, bytesTotal - bytesUploaded),
          latencyMs: computeAverageLatencyMs(latencies),
        },
      })
    }
    publishStats(0)
    logger.warn('[merge-upload] uploading', upload.file)
    await uploadWithSessionRenewal(dispatch, serverUuid, {
      ...upload,
      signal,
      onProgress(sent) {
        samples = pushSpeedSample(samples, { atMs: Date.now(), bytesUploaded: sent })
        if (hasPassed(STATS_INTERVAL_MS, publishedAt)) publishStats(sent)
      },
      onRequestLatency(ms) {
        latencies = pushLatencySample(latencies, ms)
      },
    })
    finishedBytes += upload.file.size
    publishStats(upload.file.size)
  }
}

const readBookList = ({ dispatch, serverUuid }: MergeRun) =>
  dispatch(
    serverApi.endpoints.listBooks.initiate({ serverUuid }, { forceRefetch: true, subscribe: false }),
  ).unwrap()

/**
 * Reads the server's list without importing it: an import of the list from before the merge could end after it, and
 * undo it here.
 */
async function readServerBookUuids({ dispatch, serverUuid }: MergeRun): Promise<string[]> {
  const { data, error } = await requestServer({ serverUuid, url: '/books', expects: 'books' }, dispatch)
  if (error) throw new Error(error.error)
  return Array.isArray(data) ? data.filter(isStorytellerBook).map(({ uuid }) => uuid) : []
}

async function waitUntilListed(run: MergeRun, uuids: readonly string[]): Promise<void> {
  const startedAt = Date.now()
  let waitMs = POLL.firstMs
  for (let attempt = 1; ; attempt++) {
    run.publish({ pollingAttempt: attempt })
    const listed = new Set(await readServerBookUuids(run))
    const missing = uuids.filter((uuid) => !listed.has(uuid))
    if (!missing.length) return
    const elapsedMs = Date.now() - startedAt
    if (elapsedMs + waitMs >= POLL.budgetMs)
      throw new Error(
        `Server has not finished processing uploads after ${Math.round(elapsedMs / 1000)}s. Missing: ${missing.join(', ')}`,
      )
    logger.warn(`[merge-upload] attempt ${attempt}: waiting ${waitMs} ms for the server`)
    await delay(waitMs, { signal: run.signal })
    waitMs = Math.min(waitMs * POLL.growth, POLL.longestMs)
  }
}

/** Waits until the merged book has been imported from the server's answer, the only one with both formats. */
async function waitForLocalBookUuid(
  serverUuid: string,
  merged: { uuid: string; ebook?: unknown; audiobook?: unknown },
): Promise<string> {
  for (let waitedMs = 0; waitedMs <= LOCAL_WAIT.limitMs; waitedMs += LOCAL_WAIT.stepMs) {
    const book = await getBookByServerBookUuid(serverUuid, merged.uuid)
    if (book && (book.ebook || !merged.ebook) && (book.audiobook || !merged.audiobook)) return book.uuid
    await delay(LOCAL_WAIT.stepMs)
  }
  throw new Error(
    "The merge finished on the server, but the merged book hasn't synced to this device yet. Refresh your library.",
  )
}

async function pauseIfPlayingSource({ sourceBooks, playingBookUuid }: MergeRun): Promise<boolean> {
  if (!sourceBooks.some(({ uuid }) => uuid === playingBookUuid())) return false
  try {
    await nativePlayer.pause()
    return true
  } catch (error) {
    logger.warn('[merge-upload] failed to pause source playback', error)
    return false
  }
}

function failureText(error: unknown): string {
  if (isRecord(error) && isRecord(error.data) && typeof error.data.message === 'string')
    return error.data.message
  return error instanceof Error ? error.message : 'Upload or merge failed. Please try again.'
}

/** Uploads the copies, makes the server merge them, and moves this device's data to the merged book. Never rejects. */
export async function runMerge(run: MergeRun): Promise<void> {
  const { dispatch, sourceBooks, serverUuid, publish, signal } = run
  const release = holdFiles(() => sourceBooks.map(({ uuid }) => uuid))
  activateKeepAwake(KEEP_AWAKE_TAG)
  try {
    // Lists of books lack some details
    const detailed = await Promise.all(sourceBooks.map(async (book) => (await getBook(book.uuid)) ?? book))
    const payload = buildMergePayload(detailed)
    publish({ stage: 'upload', error: null })
    await uploadCopies(run)
    publish({ stage: 'merging', uploadStats: null })
    await waitUntilListed(run, payload.from)
    signal.throwIfAborted()
    const merged = await dispatch(
      serverApi.endpoints.mergeBooks.initiate({ serverUuid, ...payload }),
    ).unwrap()
    logger.warn(`[merge-upload] merged ${payload.from.join(', ')} into ${merged.uuid}`)
    // The merge has succeeded, so a failure to read the list must not make it fail
    await readBookList(run).catch(() => {})
    const mergedBookUuid = await waitForLocalBookUuid(serverUuid, merged)

    publish({ stage: 'finalize' })
    const stoppedPlayback = await pauseIfPlayingSource(run)
    release()
    const report = await finalizeMerge(sourceBooks, mergedBookUuid)
    const holders = sourceBooks.flatMap((book) =>
      getMergeFormats(book).map((format) => ({
        format: format === 'audiobook' ? format : ('ebook' as const),
        isbn13: book.isbn13,
        asin: book.asin,
      })),
    )
    void sendUploadIdentifiers({ serverUuid, serverBookUuid: merged.uuid, holders })
    publish({ stage: 'done', report, stoppedPlayback, mergedBookUuid })
  } catch (error) {
    logger.warn(`[merge-upload] failed: ${failureText(error)}`)
    publish({ stage: 'review', uploadStats: null, pollingAttempt: 0, error: failureText(error) })
  } finally {
    release()
    deactivateKeepAwake(KEEP_AWAKE_TAG)
  }
}
