import type { BookFormat } from '#app/database/schema.ts'

/** Counts only while audio plays: `startedAt` is null while it is paused. */
export type TimeSleepTimer = { type: 'time'; remainingMs: number; startedAt: number | null }
/** Counts whether or not audio plays. */
export type UntilSleepTimer = { type: 'until'; expiresAt: number }
/** 1 means the end of the current chapter. */
type ChapterSleepTimer = { type: 'chapter'; chaptersRemaining: number }
export type SleepTimer = TimeSleepTimer | UntilSleepTimer | ChapterSleepTimer

export function sleepTimerRemainingMs(timer: TimeSleepTimer | UntilSleepTimer, now = Date.now()): number {
  if (timer.type === 'until') return Math.max(0, timer.expiresAt - now)
  return Math.max(0, timer.remainingMs - (now - (timer.startedAt ?? now)))
}

/** The wall-clock time at which the timer ends, or null when that isn't known. */
export function sleepTimerDeadline(timer: SleepTimer | null): number | null {
  if (timer?.type === 'until') return timer.expiresAt
  return timer?.type === 'time' && timer.startedAt !== null ? timer.startedAt + timer.remainingMs : null
}

export const armSleepTimer = (durationMs: number, isPlaying: boolean, now = Date.now()): TimeSleepTimer => ({
  type: 'time',
  remainingMs: Math.max(0, durationMs),
  startedAt: isPlaying ? now : null,
})

export const armSleepUntil = (expiresAt: number): UntilSleepTimer => ({ type: 'until', expiresAt })

/** Starts or stops a time timer together with the audio. */
export function applySleepTimerPlayback(
  timer: SleepTimer | null,
  isPlaying: boolean,
  now = Date.now(),
): SleepTimer | null {
  if (timer?.type !== 'time' || isPlaying === (timer.startedAt !== null)) return timer
  return armSleepTimer(sleepTimerRemainingMs(timer, now), isPlaying, now)
}

/** A timer belongs to the audio for which it was set: it ends when another book's audio is opened. */
export const shouldRetireSleepTimerOnOpen = (open: {
  hasSleepTimer: boolean
  previousTrackBookUuid: string | null | undefined
  openedBookUuid: string
  openedFormat: BookFormat
}): boolean =>
  open.hasSleepTimer &&
  open.openedFormat !== 'ebook' &&
  Boolean(open.previousTrackBookUuid) &&
  open.previousTrackBookUuid !== open.openedBookUuid
