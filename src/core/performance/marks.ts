import { logger } from '#app/core/logging/logger.ts'
import { noteOpenStep, notePlayerStep, startOpenSteps, startPlayerSteps } from './book-open-timing.ts'
import { noteBoot, noteLaunchStep } from './launch-timing.ts'

/**
 * Measurements that code makes of its own work: steps are timed from marks, and stalls are named after phases and
 * slices.
 */

const marks = new Map<string, number>()
/** Marks whose steps go into a report. Steps of other marks are only logged. */
const reportedMarks: Record<
  string,
  { start: (at: number) => void; step: (step: string, ms: number) => void }
> = {
  boot: { start: noteBoot, step: noteLaunchStep },
  bookOpen: { start: startOpenSteps, step: noteOpenStep },
  open: { start: startPlayerSteps, step: notePlayerStep },
}

export function perfMark(name: string): void {
  const now = Date.now()
  marks.set(name, now)
  reportedMarks[name]?.start(now)
}

/** Keeps a recent mark, such as the tap that led here. */
export function perfMarkIfStale(name: string): void {
  if (Date.now() - (marks.get(name) ?? -Infinity) > 10_000) perfMark(name)
}

export function perfSince(mark: string, step: string, ...data: [Record<string, unknown>?]): void {
  const start = marks.get(mark)
  if (start === undefined) return
  const elapsed = Date.now() - start
  reportedMarks[mark]?.step(step, elapsed)
  logger.info(`[perf] ${step} +${elapsed}ms since ${mark}`, ...data)
}

export function perfSinceOnce(mark: string, step: string): void {
  perfSince(mark, step)
  marks.delete(mark)
}

const phases = new Map<string, string>()
/** Long work that is under way. A stall of the script thread is named after it. */
export function enterPhase(key: string, label = key): void {
  phases.set(key, label)
}
export function leavePhase(key: string): void {
  phases.delete(key)
}
const currentPhaseLabel = (): string => [...phases.values()].join(' + ') || 'untracked'

export async function perfTimed<T>(label: string, work: () => Promise<T>): Promise<T> {
  const start = Date.now()
  const key = `${label} ${start}`
  enterPhase(key, label)
  try {
    return await work()
  } finally {
    leavePhase(key)
    logger.info(`[perf] ${label} took ${Date.now() - start}ms`)
  }
}

const SLICES_KEPT = 32
/** The latest runs of synchronous work whose owner is known, oldest first. */
export const ownSlices: { label: string; start: number; end: number }[] = []
export function noteOwnSlice(label: string, start: number, end: number): void {
  if (end > start && ownSlices.push({ label, start, end }) > SLICES_KEPT) ownSlices.shift()
}

const RECENT_WORK_MS = 250
let recentWork: { end: number; action: unknown; label: (action: unknown) => string } | undefined
/** Called for every dispatch, so the label is worked out only when a stall needs it. */
export function noteRecentWork(end: number, action: unknown, label: (action: unknown) => string): void {
  recentWork = { end, action, label }
}

/** Names a stall after a slice that covers half of it, else the active phases, else the dispatch just before it. */
export function stallLabel(start: number, end: number): string {
  let best = { label: '', overlap: 0 }
  for (const slice of ownSlices) {
    const overlap = Math.min(end, slice.end) - Math.max(start, slice.start)
    if (overlap > best.overlap) best = { label: slice.label, overlap }
  }
  if (best.overlap > 0 && best.overlap * 2 >= end - start) return best.label
  if (!phases.size && recentWork && recentWork.end >= start - RECENT_WORK_MS && recentWork.end <= end)
    return `after ${recentWork.label(recentWork.action)}`
  return currentPhaseLabel()
}
