/** How many seconds playback goes back when it continues, after an interruption and after a long break. */
export type AutomaticRewind = { enabled: boolean; afterInterruption: number; afterBreak: number }

const longBreakMs = 5 * 60_000

/** `interrupted`: something else than the listener stopped the playback. */
export function rewindAfter(
  { enabled, afterInterruption, afterBreak }: AutomaticRewind,
  pause: { ms: number; interrupted: boolean },
): number {
  if (!enabled) return 0
  if (pause.ms >= longBreakMs) return afterBreak
  return pause.interrupted ? afterInterruption : 0
}
