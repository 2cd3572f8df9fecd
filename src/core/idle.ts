import { noteOwnSlice } from './performance/marks.ts'

/** For how many milliseconds long work may block the screens at a time: both run on one thread. */
const SLICE_BUDGET_MS = 8

export type TimeSlicer = ReturnType<typeof createTimeSlicer>

/** Divides a long loop into short parts. The label names the work in the stall monitor. */
export function createTimeSlicer(budgetMs = SLICE_BUDGET_MS, clock: () => number = Date.now, label?: string) {
  let start = clock()
  const restart = () => void (start = clock())
  const report = () => {
    if (label !== undefined) noteOwnSlice(label, start, clock())
  }
  const due = () => clock() - start >= budgetMs
  const yieldThread = async () => {
    report()
    await new Promise((resolve) => setTimeout(resolve, 0))
    restart()
  }
  return {
    due,
    yield: yieldThread,
    /** Call this for each item of a loop. It pauses when the slice is used up. */
    breathe: async () => {
      if (due()) await yieldThread()
    },
    /** For awaiting a query or the like, whose time doesn't count as this work's. */
    async wait<T>(step: Promise<T>): Promise<T> {
      report()
      try {
        return await step
      } finally {
        restart()
      }
    },
    relabel(next: string) {
      report()
      label = next
      restart()
    },
    /** Call this when the work has ended or failed. */
    finish() {
      report()
      restart()
    },
  }
}

/** Joins requests that come close together into one run. All of them get its result. */
export function createCoalescedRunner<T>(run: () => Promise<T>, defaultDelayMs: number) {
  let pending: { result: Promise<T>; fire: () => void; timer: ReturnType<typeof setTimeout> } | undefined
  return (delayMs = defaultDelayMs): Promise<T> => {
    if (pending) {
      clearTimeout(pending.timer)
      pending.timer = setTimeout(pending.fire, delayMs)
      return pending.result
    }
    const { promise: result, resolve } = Promise.withResolvers<T>()
    const fire = () => {
      pending = undefined
      resolve(run())
    }
    pending = { result, fire, timer: setTimeout(fire, delayMs) }
    return result
  }
}

// Safari and Node have none: their next turn will do
const requestIdle = globalThis.requestIdleCallback ?? ((run: () => void) => setTimeout(run, 1))
const cancelIdle = globalThis.cancelIdleCallback ?? clearTimeout

/** Runs the work once the thread has been idle and `minDelayMs` more have passed. Returns the function that cancels it. */
export function deferUntilSettled(work: () => unknown, { minDelayMs = 500 } = {}): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const idle = requestIdle(() => (timer = setTimeout(work, minDelayMs)))
  return () => {
    cancelIdle(idle)
    clearTimeout(timer)
  }
}

/** The next idle moment, or the end of `timeoutMs` when the thread stays busy. */
export const whenSettled = (timeoutMs = 1500): Promise<void> =>
  new Promise((resolve) => requestIdle(() => resolve(), { timeout: timeoutMs }))
