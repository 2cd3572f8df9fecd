import { logger } from '#app/core/logging/logger.ts'
import { discardStaging } from '#app/database/storage/book-files.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { lecternNarration } from '#app/platform/speech/narration.ts'
import { files } from '#app/platform/storage/files.ts'
import {
  ttsGenerationFailed,
  ttsGenerationFinished,
  ttsGenerationProgress,
  ttsGenerationStarted,
} from '#app/store/actions.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { commit } from './commit.ts'
import {
  deleteNarrationJob,
  failNarrationJob,
  getActiveNarrationJobs,
  type QueuedJob,
  updateNarrationJobProgress,
} from './jobs.ts'
import { preparePlan, readPlan, stagingPathsOf } from './plan.ts'
import { getStreamedNarrationJobs } from './queries.ts'
import { isStreamingNarration, stopStreamingNarration } from './stream.ts'

type Progress = { bookUuid: string; chaptersDone: number; chaptersTotal: number }

/** Returns the jobs of books that aren't recorded while they play. */
async function queuedJobs() {
  const [jobs, streamed] = await Promise.all([getActiveNarrationJobs(), getStreamedNarrationJobs()])
  const isStreamed = (uuid: string) =>
    isStreamingNarration(uuid) || streamed.some(({ bookUuid }) => bookUuid === uuid)
  return jobs.filter(({ bookUuid }) => !isStreamed(bookUuid))
}
async function hasResult(bookUuid: string): Promise<boolean> {
  const { resultManifest, resultClips } = stagingPathsOf(bookUuid)
  return (await files.exists(resultManifest)) && files.exists(resultClips)
}
async function stopGenerator(bookUuid: string): Promise<boolean> {
  await stopStreamingNarration(bookUuid)
  return lecternNarration.cancel(bookUuid)
}

/**
 * Runs the queued narration jobs, one at a time. It has no permanent state: rows and folders are kept after a restart.
 */
export class NarrationCoordinator {
  private active: { bookUuid: string; phase: 'preparing' | 'running' | 'settling' } | null = null
  private readonly cancelRequested = new Set<string>()
  private readonly savedDone = new Map<string, number>()
  private chain = Promise.resolve()
  /**
   * The start of a job in the generator. A cancellation waits for it, because the generator wouldn't know the job yet.
   */
  private starting: Promise<unknown> = Promise.resolve()
  private readonly dispatch: AppDispatch

  constructor(dispatch: AppDispatch) {
    this.dispatch = dispatch
    const { addListener } = lecternNarration
    // A full disk also stops the job itself
    addListener('narrationProgress', (progress) =>
      this.onNativeProgress(progress).catch((error: unknown) =>
        logger.warn('[narration] progress not stored:', error),
      ),
    )
    addListener('narrationFinished', ({ bookUuid }) => void this.commit(bookUuid))
    addListener('narrationFailed', ({ bookUuid, error }) => void this.settleFailed(bookUuid, error))
    addListener('narrationCancelled', ({ bookUuid }) => void this.settleCancelled(bookUuid))
  }

  pump(): Promise<void> {
    this.chain = this.chain
      .then(() => this.pumpOnce())
      .catch((error: unknown) => logger.error(`[narration] queue: ${syncErrorMessage(error)}`))
    return this.chain
  }

  async jobsChanged(): Promise<void> {
    if (this.active) lecternNarration.setQueuedCount(await this.queuedBehindActive())
    else await this.pump()
  }

  async cancel(bookUuid: string): Promise<void> {
    if (this.active?.bookUuid !== bookUuid) {
      // After a reload, the generator can be running a job that the coordinator doesn't know yet
      await stopGenerator(bookUuid)
      await this.discard(bookUuid)
      return lecternNarration.setQueuedCount(await this.queuedBehindActive())
    }
    this.cancelRequested.add(bookUuid)
    await this.starting
    if (!this.isRunning(bookUuid) || (await stopGenerator(bookUuid))) return
    if (this.isRunning(bookUuid)) await this.settleCancelled(bookUuid)
  }

  private async onNativeProgress({ bookUuid, chaptersDone, chaptersTotal }: Progress): Promise<void> {
    if (this.savedDone.get(bookUuid) === chaptersDone) return
    this.savedDone.set(bookUuid, chaptersDone)
    await updateNarrationJobProgress(bookUuid, chaptersDone, chaptersTotal)
    this.dispatch(ttsGenerationProgress({ bookUuid, chaptersDone, chaptersTotal }))
  }

  private isRunning(bookUuid: string): boolean {
    return this.active?.bookUuid === bookUuid && this.active.phase === 'running'
  }

  private async pumpOnce(): Promise<void> {
    if (this.active) return
    const running = await lecternNarration.status()
    if (running) {
      this.active = { bookUuid: running.bookUuid, phase: 'running' }
      return
    }
    const [job, ...behind] = await queuedJobs()
    if (job && !this.active) await this.runJob(job, behind.length)
  }

  private async runJob(job: QueuedJob, queuedBehind: number): Promise<void> {
    const { bookUuid } = job
    const isCancelled = () => this.cancelRequested.has(bookUuid)
    this.active = { bookUuid, phase: 'preparing' }
    this.savedDone.delete(bookUuid)
    try {
      if (await hasResult(bookUuid)) return await this.commit(bookUuid)
      const plan = (await readPlan(bookUuid)) ?? (await preparePlan(job, isCancelled))
      if (plan === 'cancelled' || isCancelled()) return await this.settleCancelled(bookUuid)
      this.active = { bookUuid, phase: 'running' }
      this.dispatch(ttsGenerationStarted({ bookUuid }))
      const started = lecternNarration.start(plan.planIndexUri, queuedBehind)
      this.starting = Promise.allSettled([started])
      await started
    } catch (error) {
      // The ebook may have been removed, and the job with it
      if (isCancelled()) await this.settleCancelled(bookUuid)
      else await this.settleFailed(bookUuid, syncErrorMessage(error))
    }
  }

  private async commit(bookUuid: string): Promise<void> {
    this.active = { bookUuid, phase: 'settling' }
    try {
      await commit(bookUuid, this.dispatch)
    } catch (error) {
      return this.settleFailed(bookUuid, syncErrorMessage(error))
    }
    this.dispatch(ttsGenerationFinished({ bookUuid }))
    this.release(bookUuid)
  }

  private async settleFailed(bookUuid: string, error: string): Promise<void> {
    logger.error(`[narration] ${bookUuid} failed: ${error}`)
    // Not on a full disk
    const isStored = await failNarrationJob(bookUuid, error)
    this.dispatch(ttsGenerationFailed({ bookUuid, error }))
    // Otherwise the job is still the first in the queue, and would fail again at once
    this.release(bookUuid, { startNext: isStored })
  }

  /** Also for a book that has been deleted since. */
  async settleCancelled(bookUuid: string): Promise<void> {
    await this.discard(bookUuid)
    this.release(bookUuid)
  }

  private async discard(bookUuid: string): Promise<void> {
    await discardStaging(bookUuid)
    await deleteNarrationJob(bookUuid)
    this.dispatch(ttsGenerationFinished({ bookUuid }))
  }

  private release(bookUuid: string, { startNext } = { startNext: true }): void {
    this.cancelRequested.delete(bookUuid)
    this.savedDone.delete(bookUuid)
    if (this.active?.bookUuid === bookUuid) this.active = null
    if (startNext) void this.pump()
  }

  private async queuedBehindActive(): Promise<number> {
    return (await queuedJobs()).filter(({ bookUuid }) => bookUuid !== this.active?.bookUuid).length
  }
}
