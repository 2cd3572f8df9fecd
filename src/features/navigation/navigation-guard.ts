import { navTapped } from '#app/core/performance/nav-timing.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'

const windowMs = 1200
let last = { target: '', at: 0 }

/** Returns whether a tap may open its page. The second of two quick taps on the same thing may not. */
export function claimNavigation(target: string, now: number = Date.now()): boolean {
  if (target === last.target && !hasPassed(windowMs, last.at, now)) return false
  last = { target, at: now }
  navTapped(now)
  return true
}
export function resetNavigationGuard(): void {
  last = { target: '', at: 0 }
}
