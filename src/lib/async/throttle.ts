/**
 * Runs the first call of a burst at once, and then at most one in each `waitMs`: the latest, with its arguments. Only a
 * call that runs at once returns the result of `work`.
 */
export function throttle<A extends unknown[], R>(work: (...given: A) => R, waitMs: number) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let held: A | undefined
  let cancelled = false

  const openWindow = () => {
    timer = setTimeout(() => {
      timer = undefined
      if (!held) return
      const given = held
      held = undefined
      openWindow()
      work(...given)
    }, waitMs)
  }
  const throttled = (...given: A): R | undefined => {
    if (cancelled) return
    if (timer !== undefined) return void (held = given)
    openWindow()
    return work(...given)
  }
  /** Also drops a call that is waiting. */
  const cancel = () => {
    cancelled = true
    held = undefined
    clearTimeout(timer)
  }
  return Object.assign(throttled, { cancel })
}
