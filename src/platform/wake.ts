/*
 * Notices that the computer slept: timers stood still, and the clock went on. Closing the lid hides no page, so the
 * browser doesn't tell. Also notices that the clock was set back.
 */

const BEAT_MS = 5000
/** The browser runs the timers of a hidden page as rarely as once a minute. */
const SLEPT_MS = 90_000

const listeners = new Set<(since: number) => void>()
let beatAt = Date.now()

/** Called by the timer, and by code that must know before it acts on the time. */
export function noticeSleep(): void {
  const since = beatAt
  beatAt = Date.now()
  if (Math.abs(beatAt - since) > SLEPT_MS) for (const listener of listeners) listener(since)
}

/** Calls the listener with the time of the last beat: at which the computer was last awake, or one that is still to come. */
export const onWake = (listener: (since: number) => void): void => void listeners.add(listener)

export const watchForSleep = (): unknown => setInterval(noticeSleep, BEAT_MS)
