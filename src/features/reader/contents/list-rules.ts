import { splitTimeFragment } from '#app/lib/publication/time-fragments.ts'
import type { TocEntry } from '#app/lib/publication/toc.ts'

/** A chapter counts as reached this many seconds before its start. */
const TOLERANCE_SECONDS = 3

/** The last top-level entry that playback has reached. */
export function currentAudioEntry(
  toc: readonly TocEntry[],
  trackHrefs: readonly (string | undefined)[],
  trackIndex: number,
  position: number,
): TocEntry | undefined {
  return toc.findLast(({ href = '' }) => {
    const { baseHref, seconds } = splitTimeFragment(href)
    const index = trackHrefs.lastIndexOf(baseHref)
    return (
      index >= 0 && (index < trackIndex || (index === trackIndex && seconds <= position + TOLERANCE_SECONDS))
    )
  })
}
