import type { DeepViewJob } from '#app/store/actions.ts'
import type { DeepViewQueueHooks } from './hooks.ts'

export type QueuedJob = DeepViewJob & { attempts: number; hooks: DeepViewQueueHooks }
export type JobPhase = 'indexing' | 'transcribing'
/** "wait" and "requeue" put the job back at the head of the queue; only "requeue" counts as an attempt. */
export type JobOutcome = 'done' | 'wait' | 'requeue'

/** What the queue passes to the running job. */
export type JobContext = {
  isStopRequested: () => boolean
  /** Returns whether the app has been in the background since the job began. */
  wasAway: () => boolean
  report: (phase: JobPhase, chaptersDone?: number, chaptersTotal?: number) => void
  fail: (note: string) => void
}
