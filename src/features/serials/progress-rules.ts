import { clamp } from 'es-toolkit/math'
import { COMPLETION_THRESHOLD } from '#app/database/shelves/completion.ts'
import { extractPath } from '#app/lib/publication/hrefs.ts'
import type { Locator } from '#app/lib/publication/locator.ts'

/*
 * Rules for the position in a serial that gets more chapters: the same position becomes a smaller fraction of the book.
 */

export type RebasedProgress = { totalProgression: number; position: number | null }

export function isInLastChapter(href: string, hrefs: readonly string[]): boolean {
  const last = hrefs.at(-1)
  return last !== undefined && extractPath(last) === extractPath(href)
}

/** A wide window can show as many at once. */
const LAST_PAGES = 3
/** Of a long serial, the whole last chapter is so close to the end that its share of the book doesn't tell. */
function isOnLastPages({ locations }: Locator): boolean {
  const { position, totalProgression: total } = locations ?? {}
  return !position || !total || ((1 - total) * position) / total <= LAST_PAGES
}

export const serialMayComplete = (
  place: Locator | null | undefined,
  progression: number,
  hrefs: readonly string[],
): boolean =>
  progression >= COMPLETION_THRESHOLD &&
  !!place?.href &&
  isInLastChapter(place.href, hrefs) &&
  isOnLastPages(place)

export const needsSerialProgressCheck = (statusName: string | null | undefined): boolean =>
  statusName === 'Completed'

/** Returns true for a serial that was read to its former end and has new chapters after it. */
export const shouldReopenCompletedSerial = (
  statusName: string | null | undefined,
  oldTotal: number | null,
  newTotal: number,
  inLastChapter: boolean,
): boolean =>
  statusName === 'Completed' &&
  oldTotal !== null &&
  oldTotal >= COMPLETION_THRESHOLD &&
  !(inLastChapter && newTotal >= COMPLETION_THRESHOLD)

function totalOf(position: Locator | undefined): number | null {
  const total = position?.locations?.totalProgression
  return typeof total === 'number' && Number.isFinite(total) ? total : null
}

/** Returns null when the locator's chapter isn't among the positions. */
export function rebasedTotalProgression(
  locator: Locator,
  positions: readonly Locator[],
): RebasedProgress | null {
  const path = extractPath(locator.href)
  const inChapter = ({ href }: Locator) => extractPath(href) === path
  const first = positions.findIndex(inChapter)
  const last = positions.findLastIndex(inChapter)
  const start = totalOf(positions[first])
  if (start === null) return null
  const end = totalOf(positions[last + 1]) ?? 1
  const within = clamp(locator.locations?.progression ?? 0, 0, 1)
  const reached = positions
    .slice(first, last + 1)
    .findLast(
      ({ locations }) =>
        (locations?.progression ?? 0) <= within + 1e-9 && typeof locations?.position === 'number',
    )
  return {
    totalProgression: clamp(start + within * (end - start), 0, 1),
    position: reached?.locations?.position ?? null,
  }
}

export const rebaseLocator = (
  locator: Locator,
  { totalProgression, position }: RebasedProgress,
): Locator => ({
  ...locator,
  locations: { ...locator.locations, totalProgression, ...(position !== null && { position }) },
})
