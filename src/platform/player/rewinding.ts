/** Seconds to go back when playback goes on; what counts as a break is decided here. */
export type AutomaticRewind = { enabled: boolean; afterInterruption: number; afterBreak: number }

const longBreakMs = 5 * 60_000

/** `interrupted`: it was not the listener who stopped. */
export function rewindAfter(
  { enabled, afterInterruption, afterBreak }: AutomaticRewind,
  pause: { ms: number; interrupted: boolean },
): number {
  if (!enabled) return 0
  if (pause.ms >= longBreakMs) return afterBreak
  return pause.interrupted ? afterInterruption : 0
}
