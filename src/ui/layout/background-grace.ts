type Timer = ReturnType<typeof setTimeout>

/**
 * Ignores short periods in the background. After a longer one, calls `setPresent` with false and then with true, so
 * that the view is created again.
 */
export function createBackgroundGrace({
  graceMs,
  setPresent,
  setTimer = setTimeout,
  clearTimer = clearTimeout,
}: {
  graceMs: number
  setPresent: (present: boolean) => void
  setTimer?: (run: () => void, ms: number) => Timer
  clearTimer?: (timer: Timer) => void
}) {
  let backgroundedAt: number | undefined
  let hideTimer: Timer | undefined
  let showTimer: Timer | undefined
  let present = true
  const report = (next: boolean) => {
    if (present === next) return
    present = next
    setPresent(next)
  }
  const cancel = (timer: Timer | undefined) => {
    if (timer !== undefined) clearTimer(timer)
  }
  return {
    background(nowMs: number) {
      if (backgroundedAt !== undefined) return
      backgroundedAt = nowMs
      cancel(showTimer)
      showTimer = undefined
      hideTimer = setTimer(() => {
        hideTimer = undefined
        if (backgroundedAt !== undefined) report(false)
      }, graceMs)
    },
    /** Returns whether the period was short enough to be ignored. */
    foreground(nowMs: number) {
      cancel(hideTimer)
      hideTimer = undefined
      // The timer may have been paused with the app, so the measured time decides
      const elapsed = backgroundedAt === undefined ? 0 : nowMs - backgroundedAt
      backgroundedAt = undefined
      if (elapsed < graceMs && present) return true
      report(false)
      cancel(showTimer)
      showTimer = setTimer(() => {
        showTimer = undefined
        if (backgroundedAt === undefined) report(true)
      }, 0)
      return false
    },
    dispose() {
      cancel(hideTimer)
      cancel(showTimer)
    },
  }
}
