/*
 * Detects that the computer was asleep: its timers stopped, but the clock went on. Closing the lid hides no page, so
 * the browser reports nothing. Also detects a clock that was set back.
 */

const BEAT_MS = 5000
/** Browsers run the timers of a hidden page only once a minute. */
const SLEPT_MS = 90_000

const listeners = new Set<(since: number) => void>()
let beatAt = Date.now()

/** Called by the timer, and by code that depends on the current time. */
export function noticeSleep(): void {
  const since = beatAt
  beatAt = Date.now()
  if (Math.abs(beatAt - since) > SLEPT_MS) for (const listener of listeners) listener(since)
}

/**
 * Calls the listener with the time of the last check. That is when the computer was last awake, or a later time if the
 * clock was set back.
 */
export const onWake = (listener: (since: number) => void): void => void listeners.add(listener)

export const watchForSleep = (): unknown => setInterval(noticeSleep, BEAT_MS)
