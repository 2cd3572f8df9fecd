import { createListeners } from '#app/lib/async/listeners.ts'
import type { JobPhase } from './job-context.ts'

export type DeepViewQueueSnapshot = {
  current: { bookUuid: string; phase: JobPhase; chaptersDone: number; chaptersTotal: number } | null
  /** The queue has jobs, but none of them can start now. */
  waiting: boolean
  /** The current book, then the queued ones. */
  bookUuids: readonly string[]
  /** Why the last audio job of each book failed. Kept until the book is queued again. */
  failures: Readonly<Record<string, string>>
}

let snapshot: DeepViewQueueSnapshot = { current: null, waiting: false, bookUuids: [], failures: {} }
const subscribers = createListeners()

/** Returns the same object until the next change. */
export const getDeepViewQueueSnapshot = (): DeepViewQueueSnapshot => snapshot

export const subscribeDeepViewQueue = subscribers.add

export function publishSnapshot(change: Partial<DeepViewQueueSnapshot>): void {
  snapshot = { ...snapshot, ...change }
  subscribers.call()
}
