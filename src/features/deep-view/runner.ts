import { logger } from '#app/core/logging/logger.ts'
import type { IndexedEntity } from '#app/features/deep-view/indexing/entity-names.ts'
import { indexBook } from '#app/features/deep-view/indexing/index-book.ts'
import {
  DeepViewCancelledError,
  type IndexingControls,
} from '#app/features/deep-view/indexing/index-sections.ts'
import {
  type DeepViewTrack,
  indexTranscript,
  transcriptSlices,
  type WordReader,
} from '#app/features/deep-view/indexing/index-transcript.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import type { PublicationManifest } from '#app/lib/publication/manifests.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'
import { NlpEntities } from '#app/platform/entity-tagger.ts'
import { noticeUnsaved } from '#app/store/unsaved-notice.ts'
import { DEEP_VIEW_ENGINE_VERSION } from './planning.ts'
import {
  type DeepViewSource,
  type DeepViewStatusRow,
  entryHasTextIndex,
  getBookManifest,
  getDeepViewStatus,
  replaceBookEntities,
  restoreDeepViewStatus,
  upsertDeepViewStatus,
} from './queries.ts'
import { decideAfterRun } from './queue/decisions.ts'

const DEEP_VIEW_STALL_MS = 90_000
const PROGRESS_WRITE_INTERVAL_MS = 300

/** `status` is null when the book was deleted during the run. */
type DeepViewRunResult =
  | { ok: true; status: DeepViewStatusRow | null }
  | { ok: false; cancelled: boolean; error: string }
type RunOptions = {
  bookUuid: string
  onProgress?: (done: number, total: number) => void
  shouldStop?: () => boolean
  onChapterSkipped?: () => void
}
type Run = RunOptions & {
  isCancelled: () => boolean
  /** The book's status as it was before. */
  rowBefore: Promise<DeepViewStatusRow | null>
}

/** The current run of each book. Any other run of the book is cancelled. */
const liveRuns = new Map<string, Run>()
/** Includes cancelled runs that haven't stopped yet. All runs share one background task. */
let runsAtWork = 0

export const isRunning = (bookUuid: string): boolean => liveRuns.has(bookUuid)
export function cancelRun(bookUuid: string): void {
  liveRuns.delete(bookUuid)
}

/** Returns whether a row with the status "INDEXING" belongs to a run that still makes progress. */
export function isIndexingLive(bookUuid: string, updatedAt?: string, now = Date.now()): boolean {
  const updatedMs = Date.parse(`${updatedAt?.replace(' ', 'T')}Z`)
  return isRunning(bookUuid) && (Number.isNaN(updatedMs) || now - updatedMs < DEEP_VIEW_STALL_MS)
}

const failure = (error: string): DeepViewRunResult => ({ ok: false, cancelled: false, error })
const success = async (bookUuid: string): Promise<DeepViewRunResult> => ({
  ok: true,
  status: await getDeepViewStatus(bookUuid),
})

/**
 * Runs `work` as the book's current run, and stores its failure. After a cancellation, the book has its earlier status
 * again: an index that was to get a serial's new chapters is as good as before.
 */
async function asLiveRun(
  options: RunOptions,
  failureMessage: string,
  work: (run: Run) => Promise<DeepViewRunResult>,
): Promise<DeepViewRunResult> {
  const { bookUuid, shouldStop } = options
  const run: Run = {
    ...options,
    isCancelled: () => liveRuns.get(bookUuid) !== run || !!shouldStop?.(),
    rowBefore: liveRuns.get(bookUuid)?.rowBefore ?? getDeepViewStatus(bookUuid),
  }
  liveRuns.set(bookUuid, run)
  if (runsAtWork++ === 0) NlpEntities.beginBackgroundTask()
  try {
    await run.rowBefore
    return await work(run)
  } catch (error) {
    const cancelled = error instanceof DeepViewCancelledError
    const paneRunning = (liveRuns.get(bookUuid) ?? run) !== run
    if (!cancelled) {
      noticeUnsaved(error)
      logger.error(failureMessage, error)
      await upsertDeepViewStatus(bookUuid, { status: 'ERROR' })
    } else if (decideAfterRun({ cancelled, paneRunning }) === 'restore')
      await restoreDeepViewStatus(bookUuid, await run.rowBefore)
    return { ok: false, cancelled, error: syncErrorMessage(error) }
  } finally {
    if (liveRuns.get(bookUuid) === run) liveRuns.delete(bookUuid)
    if (--runsAtWork === 0) NlpEntities.endBackgroundTask()
  }
}

function progressWriter({ bookUuid, isCancelled, onProgress }: Run): IndexingControls['onProgress'] {
  let lastWriteAt = -Infinity
  return async (done, total) => {
    if (isCancelled() || (done < total && !hasPassed(PROGRESS_WRITE_INTERVAL_MS, lastWriteAt))) return
    lastWriteAt = Date.now()
    onProgress?.(done, total)
    await upsertDeepViewStatus(bookUuid, { progress: done / total, chaptersDone: done, chaptersTotal: total })
  }
}

/** Returns whether the new index was stored. */
async function buildIndex(
  run: Run,
  source: DeepViewSource,
  chaptersTotal: number,
  findEntities: (controls: IndexingControls) => Promise<IndexedEntity[]>,
): Promise<boolean> {
  const facts = { chaptersTotal, engineVersion: DEEP_VIEW_ENGINE_VERSION, source }
  await upsertDeepViewStatus(run.bookUuid, { status: 'INDEXING', progress: 0, chaptersDone: 0, ...facts })
  let skipped = 0
  const entities = await findEntities({
    shouldCancel: run.isCancelled,
    onProgress: progressWriter(run),
    onChapterSkipped() {
      skipped++
      run.onChapterSkipped?.()
    },
  })
  if (run.isCancelled()) throw new DeepViewCancelledError()
  // An empty index would count as current, and couldn't be built again
  if (skipped && skipped === chaptersTotal) throw new Error('No chapter could be read')
  return replaceBookEntities(run.bookUuid, entities, facts)
}

/** Indexes a book from its text, cancelling any earlier run of it. Its publication must be open. */
export const runDeepViewIndex = (
  options: RunOptions & { manifest?: PublicationManifest },
): Promise<DeepViewRunResult> =>
  asLiveRun(options, 'Deep View indexing failed', async (run) => {
    const { bookUuid, manifest = await getBookManifest(bookUuid) } = options
    if (!manifest) throw new Error('No EPUB manifest for book')
    await buildIndex(run, 'text', manifest.readingOrder?.length ?? 0, (controls) =>
      indexBook({ bookUuid, manifest, ...controls }),
    )
    return success(bookUuid)
  })

/** Indexes an audiobook from its saved transcript, unless its entry has an index from text. */
export async function runAudioIndex({
  tracks,
  readWords,
  ...options
}: RunOptions & { tracks: readonly DeepViewTrack[]; readWords: WordReader }): Promise<DeepViewRunResult> {
  const { bookUuid } = options
  if (await entryHasTextIndex(bookUuid)) return failure('indexed from text')
  return asLiveRun(options, 'Deep View audio indexing failed', async (run) => {
    const stored = await buildIndex(run, 'audio', transcriptSlices(tracks).length, (controls) =>
      indexTranscript({ tracks, readWords, ...controls }),
    )
    if (stored) return success(bookUuid)
    await restoreDeepViewStatus(bookUuid, null)
    return failure('indexed from text')
  })
}
