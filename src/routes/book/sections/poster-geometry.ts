import type { CoverShape } from '#app/features/shelves/book-thumbnail.tsx'
import { COVER_ASPECT_RATIO } from '#app/ui/covers/cover-metrics.ts'
import { projectDecel } from '#app/ui/theme/motion.ts'

const FULL_SCREEN_POSTER_MARGIN = 16
/** How far two fanned covers extend beyond the poster on each side, as a fraction of its width. */
const FAN_OVERHANG = 0.05

export function fullScreenPosterWidth({
  windowWidth,
  windowHeight,
  insets,
  shape,
  fanned,
}: {
  windowWidth: number
  windowHeight: number
  insets: { top: number; right: number; bottom: number; left: number }
  shape: CoverShape
  fanned: boolean
}): number {
  const width = windowWidth - insets.left - insets.right - 2 * FULL_SCREEN_POSTER_MARGIN
  const height = windowHeight - insets.top - insets.bottom - 2 * FULL_SCREEN_POSTER_MARGIN
  // One point less, as the cover's height is rounded up from its width
  const byHeight = (height - 1) / (shape === 'square' ? 1 : COVER_ASPECT_RATIO)
  const byWidth = width / (fanned ? 1 + 2 * FAN_OVERHANG : 1)
  return Math.max(0, Math.floor(Math.min(byHeight, byWidth)))
}

/** Returns true when a released poster would move beyond half of `travel`. */
export function posterReleaseCloses(offset: number, velocity: number, travel: number): boolean {
  'worklet'
  return travel > 0 && projectDecel(Math.max(0, offset), velocity) > travel / 2
}

export function posterBackdropOpacity(offset: number, travel: number): number {
  'worklet'
  return travel > 0 ? 1 - 0.6 * Math.min(1, Math.max(0, offset) / travel) : 1
}
