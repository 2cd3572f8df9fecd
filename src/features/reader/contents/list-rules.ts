import type { Locator } from '#app/lib/publication/locator.ts'
import { positionToPageCount } from '#app/lib/publication/pages.ts'
import { splitTimeFragment } from '#app/lib/publication/time-fragments.ts'
import type { TocEntry } from '#app/lib/publication/toc.ts'

/** The page within the mark's chapter. */
export function chapterPageLabel(locator: Locator, positions: readonly Locator[]): string {
  const progression = locator.locations?.progression ?? 0
  const chapter = positions.filter(({ href }) => href === locator.href)
  const index = chapter.findIndex(({ locations }) => (locations?.progression ?? 0) >= progression)
  // A mark behind the chapter's last position is on its last page
  return `Page ${positionToPageCount(index < 0 ? Math.max(chapter.length, 1) : index + 1)}`
}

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
