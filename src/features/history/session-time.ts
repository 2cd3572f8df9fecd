/* How much time a stretch of reading counts. Only turned pages and the like show that somebody is there. */

/** Whoever does nothing for so long has gone. */
export const IDLE_MS = 180_000
/** Between two writes of a running session. */
export const WRITE_THROTTLE_MS = 15_000

/** All times in milliseconds, apart from what is credited. */
export type HeldSession = {
  bookUuid: string
  lastEventAt: number
  lastWriteAt: number
  seconds: number
}

export const startsNewSession = (held: HeldSession | null, bookUuid: string, now: number): boolean =>
  held?.bookUuid !== bookUuid || now - held.lastEventAt >= IDLE_MS

/** With the time since the last event. */
export const creditForGap = ({ seconds, lastEventAt }: HeldSession, now: number): number =>
  seconds + Math.min(Math.max(now - lastEventAt, 0), IDLE_MS) / 1000

export const shouldWrite = ({ lastWriteAt }: HeldSession, now: number): boolean =>
  now - lastWriteAt >= WRITE_THROTTLE_MS

type Counted = { seconds: number; sleepSeconds: number }
const isSome = (seconds: number) => Number.isFinite(seconds) && seconds > 0
/** Whether a session has any time. No history or statistic looks at the others. */
export const countsTime = ({ seconds }: Pick<Counted, 'seconds'>): boolean => isSome(seconds)
/** The part that was heard under the sleep timer, which is never longer than the session. */
export const secondsAsleep = ({ seconds, sleepSeconds }: Counted): number =>
  isSome(sleepSeconds) ? Math.min(sleepSeconds, seconds) : 0
