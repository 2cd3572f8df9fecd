type Timer = ReturnType<typeof setTimeout>

/**
 * Ignores short periods in the background. After a longer one, calls `setPresent` with false and then with true, so
 * that the view is created again.
 */
export function createBackgroundGrace({
  graceMs,
  setPresent,
}: {
  graceMs: number
  setPresent: (present: boolean) => void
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
  return {
    background(nowMs: number) {
      if (backgroundedAt !== undefined) return
      backgroundedAt = nowMs
      clearTimeout(showTimer)
      showTimer = undefined
      hideTimer = setTimeout(() => {
        hideTimer = undefined
        if (backgroundedAt !== undefined) report(false)
      }, graceMs)
    },
    /** Returns whether the period was short enough to be ignored. */
    foreground(nowMs: number) {
      clearTimeout(hideTimer)
      hideTimer = undefined
      // The timer may have been paused with the app, so the measured time decides
      const elapsed = backgroundedAt === undefined ? 0 : nowMs - backgroundedAt
      backgroundedAt = undefined
      if (elapsed < graceMs && present) return true
      report(false)
      clearTimeout(showTimer)
      showTimer = setTimeout(() => {
        showTimer = undefined
        if (backgroundedAt === undefined) report(true)
      }, 0)
      return false
    },
    dispose() {
      clearTimeout(hideTimer)
      clearTimeout(showTimer)
    },
  }
}
