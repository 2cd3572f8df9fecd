/** Passes on at most ten calls a second. */
export function throttleProgress<A extends unknown[]>(report: (...given: A) => void) {
  let last = 0
  return (...given: A) => {
    const now = Date.now()
    if (now - last < 100) return
    last = now
    report(...given)
  }
}
