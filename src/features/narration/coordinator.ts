import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import type { QueuedJob } from './jobs.ts'

type Progress = { bookUuid: string; chaptersDone: number; chaptersTotal: number }
export type NarrationEvent =
  | { type: 'started' | 'finished' | 'cancelled'; bookUuid: string }
  | ({ type: 'progress' } & Progress)
  | { type: 'failed'; bookUuid: string; error: string }

/** The functions that the coordinator needs: for the job rows, the staging folders and the generator. */
export type NarrationPorts = {
  queuedJobs: () => Promise<QueuedJob[]>
  nativeStatus: () => Promise<{ bookUuid: string } | null>
  hasResult: (bookUuid: string) => Promise<boolean>
  readPlan: (bookUuid: string) => Promise<{ planIndexUri: string } | null>
  preparePlan: (job: QueuedJob, isCancelled: () => boolean) => Promise<{ planIndexUri: string } | 'cancelled'>
  startNative: (planIndexUri: string, queuedBehind: number) => Promise<void>
  cancelNative: (bookUuid: string) => Promise<boolean>
  setQueuedCount: (count: number) => void
  commit: (bookUuid: string) => Promise<void>
  /** Returns false when the failure can't be stored, as on a full disk. */
  markFailed: (bookUuid: string, error: string) => Promise<boolean>
  discard: (bookUuid: string) => Promise<void>
  saveProgress: (bookUuid: string, chaptersDone: number, chaptersTotal: number) => Promise<void>
  onEvent: (event: NarrationEvent) => void
  logError: (text: string) => void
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
  private readonly ports: NarrationPorts

  constructor(ports: NarrationPorts) {
    this.ports = ports
  }

  get activeBookUuid(): string | null {
    return this.active?.bookUuid ?? null
  }

  pump(): Promise<void> {
    this.chain = this.chain
      .then(() => this.pumpOnce())
      .catch((error: unknown) => this.ports.logError(`[narration] queue: ${syncErrorMessage(error)}`))
    return this.chain
  }

  async jobsChanged(): Promise<void> {
    if (this.active) this.ports.setQueuedCount(await this.queuedBehindActive())
    else await this.pump()
  }

  async cancel(bookUuid: string): Promise<void> {
    if (this.active?.bookUuid !== bookUuid) {
      // After a reload, the generator can be running a job that the coordinator doesn't know yet
      await this.ports.cancelNative(bookUuid)
      await this.ports.discard(bookUuid)
      this.ports.onEvent({ type: 'cancelled', bookUuid })
      return this.ports.setQueuedCount(await this.queuedBehindActive())
    }
    this.cancelRequested.add(bookUuid)
    await this.starting
    if (!this.isRunning(bookUuid) || (await this.ports.cancelNative(bookUuid))) return
    if (this.isRunning(bookUuid)) await this.settleCancelled(bookUuid)
  }

  async onNativeProgress({ bookUuid, chaptersDone, chaptersTotal }: Progress): Promise<void> {
    if (this.savedDone.get(bookUuid) === chaptersDone) return
    this.savedDone.set(bookUuid, chaptersDone)
    await this.ports.saveProgress(bookUuid, chaptersDone, chaptersTotal)
    this.ports.onEvent({ type: 'progress', bookUuid, chaptersDone, chaptersTotal })
  }
  onNativeFinished = (bookUuid: string) => this.commit(bookUuid)
  onNativeFailed = (bookUuid: string, error: string) => this.settleFailed(bookUuid, error)
  onNativeCancelled = (bookUuid: string) => this.settleCancelled(bookUuid)

  private isRunning(bookUuid: string): boolean {
    return this.active?.bookUuid === bookUuid && this.active.phase === 'running'
  }

  private async pumpOnce(): Promise<void> {
    if (this.active) return
    const running = await this.ports.nativeStatus()
    if (running) {
      this.active = { bookUuid: running.bookUuid, phase: 'running' }
      return
    }
    const [job, ...behind] = await this.ports.queuedJobs()
    if (job && !this.active) await this.runJob(job, behind.length)
  }

  private async runJob(job: QueuedJob, queuedBehind: number): Promise<void> {
    const { bookUuid } = job
    const isCancelled = () => this.cancelRequested.has(bookUuid)
    this.active = { bookUuid, phase: 'preparing' }
    this.savedDone.delete(bookUuid)
    try {
      if (await this.ports.hasResult(bookUuid)) return await this.commit(bookUuid)
      const plan = (await this.ports.readPlan(bookUuid)) ?? (await this.ports.preparePlan(job, isCancelled))
      if (plan === 'cancelled' || isCancelled()) return await this.settleCancelled(bookUuid)
      this.active = { bookUuid, phase: 'running' }
      this.ports.onEvent({ type: 'started', bookUuid })
      const started = this.ports.startNative(plan.planIndexUri, queuedBehind)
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
      await this.ports.commit(bookUuid)
    } catch (error) {
      return this.settleFailed(bookUuid, syncErrorMessage(error))
    }
    this.ports.onEvent({ type: 'finished', bookUuid })
    this.release(bookUuid)
  }

  private async settleFailed(bookUuid: string, error: string): Promise<void> {
    this.ports.logError(`[narration] ${bookUuid} failed: ${error}`)
    const isStored = await this.ports.markFailed(bookUuid, error)
    this.ports.onEvent({ type: 'failed', bookUuid, error })
    // Otherwise the job is still the first in the queue, and would fail again at once
    this.release(bookUuid, { startNext: isStored })
  }

  private async settleCancelled(bookUuid: string): Promise<void> {
    await this.ports.discard(bookUuid)
    this.ports.onEvent({ type: 'cancelled', bookUuid })
    this.release(bookUuid)
  }

  private release(bookUuid: string, { startNext } = { startNext: true }): void {
    this.cancelRequested.delete(bookUuid)
    this.savedDone.delete(bookUuid)
    if (this.active?.bookUuid === bookUuid) this.active = null
    if (startNext) void this.pump()
  }

  private async queuedBehindActive(): Promise<number> {
    return (await this.ports.queuedJobs()).filter(({ bookUuid }) => bookUuid !== this.activeBookUuid).length
  }
}
