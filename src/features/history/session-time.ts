import type { ReadingSessionRow } from '#app/database/shelves/reading-sessions.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'
/* Computes how much reading time counts. Only events such as page turns show that the user is reading. */

/** After this time without an event, the user has stopped reading. */
const IDLE_MS = 180_000
/** The time between two writes of a running session. */
const WRITE_THROTTLE_MS = 15_000

/** All times are in milliseconds, except for `seconds`. */
export type HeldSession = {
  bookUuid: string
  lastEventAt: number
  lastWriteAt: number
  seconds: number
}

export const startsNewSession = (held: HeldSession | null, bookUuid: string, now: number): boolean =>
  held?.bookUuid !== bookUuid || hasPassed(IDLE_MS, held.lastEventAt, now)

/** Returns the session's seconds including the time since the last event. */
export const creditForGap = ({ seconds, lastEventAt }: HeldSession, now: number): number =>
  seconds + Math.min(Math.max(now - lastEventAt, 0), IDLE_MS) / 1000

export const shouldWrite = ({ lastWriteAt }: HeldSession, now: number): boolean =>
  hasPassed(WRITE_THROTTLE_MS, lastWriteAt, now)

type Counted = { seconds: number; sleepSeconds: number }
const isSome = (seconds: number) => Number.isFinite(seconds) && seconds > 0
/** Returns whether a session has any time. Histories and statistics ignore the others. */
export const countsTime = ({ seconds }: Pick<Counted, 'seconds'>): boolean => isSome(seconds)
/** A readaloud can also be read in silence. Only what was heard has a speed. */
export const wasHeard = ({ format, avgSpeed }: Pick<ReadingSessionRow, 'format' | 'avgSpeed'>): boolean =>
  format === 'audiobook' || (format === 'readaloud' && avgSpeed !== null)
/** Returns the time that was played with a sleep timer, at most the whole session. */
export const secondsAsleep = ({ seconds, sleepSeconds }: Counted): number =>
  isSome(sleepSeconds) ? Math.min(sleepSeconds, seconds) : 0
