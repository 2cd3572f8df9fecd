import { isBackwardRegression, parseTotalProgression } from '#app/database/shelves/completion.ts'
import { isSameChapter } from '#app/lib/publication/hrefs.ts'
import { isAudioLocator } from '#app/lib/publication/locator-fractions.ts'
import type { Locator, TimedLocator } from '#app/lib/publication/locator.ts'
import { locatorKey } from './echo-filter.ts'
import { isAtEnd } from './place-rules.ts'

/* What the reader view shows and reports while a book opens. */

export const OPEN_REGRESSION_TOLERANCE = 0.02

/** A locator that only names a chapter, such as one from the table of contents. */
const isVague = ({ locations, text }: Locator) =>
  !text?.highlight &&
  !locations?.fragments?.length &&
  (typeof locations?.progression !== 'number' || typeof locations.totalProgression !== 'number')

/**
 * "move" means that the reader left the stored position. "confirm" means that it shows the page that contains it. The
 * start of that page is stored only if the stored position is less exact; otherwise the book would move back a little
 * with every larger page.
 */
export function screenOpeningReport(
  stored: Locator | null,
  report: { locator: Locator; initial?: boolean; turned?: boolean },
): 'move' | 'confirm' | 'keep' | 'regression' {
  const { locator } = report
  const shownOnly = Boolean(report.initial && !report.turned)
  // A text that was never opened only follows its audiobook
  if (!stored) return shownOnly ? 'keep' : 'move'
  if (locatorKey(stored) === locatorKey(locator)) return 'keep'
  if (isAtEnd(stored)) return shownOnly ? 'keep' : 'move'
  // The reader only shows the text for a position in the audio
  if (shownOnly && isAudioLocator(stored) !== isAudioLocator(locator)) return 'keep'
  // In another edition, the same page has another fraction of the book, and a user who turns pages may go far back
  if (
    !report.turned &&
    !(shownOnly && !isVague(stored) && isSameChapter(stored.href, locator.href)) &&
    isBackwardRegression(
      parseTotalProgression(stored),
      parseTotalProgression(locator),
      OPEN_REGRESSION_TOLERANCE,
    )
  )
    return 'regression'
  if (!shownOnly) return 'move'
  return isVague(stored) ? 'confirm' : 'keep'
}

/**
 * Returns the place that the reader view shows for the stored one. A book that was finished earlier, or elsewhere, is
 * shown at its first page, and keeps its stored place until it is read or heard again. Who reaches the end here stays
 * there. `seed` is where the reader was sent when the book was finished elsewhere while it was open.
 */
export const placeToShow = (
  { locator, timestamp }: TimedLocator,
  openedAt: number,
  pages: readonly Locator[] | null | undefined,
  seed?: Locator | null,
): Locator | null => {
  if (!isAtEnd(locator)) return locator
  return seed ?? (timestamp < openedAt ? (pages?.[0] ?? null) : locator)
}
