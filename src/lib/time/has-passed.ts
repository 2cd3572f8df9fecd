/**
 * Whether this much time has passed since something was done. If that seems to be in the future, the clock has been set
 * back since, which delays nothing. Null if it was never done.
 */
export const hasPassed = (ms: number, since: number | null | undefined, now = Date.now()): boolean =>
  Math.abs(now - (since ?? 0)) >= ms
