import { hasPassed } from '#app/lib/time/has-passed.ts'
/** Passes on at most ten calls a second. */
export function throttleProgress<A extends unknown[]>(report: (...given: A) => void) {
  let last = 0
  return (...given: A) => {
    if (!hasPassed(100, last)) return
    last = Date.now()
    report(...given)
  }
}
