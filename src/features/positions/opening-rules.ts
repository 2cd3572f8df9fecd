import { isBackwardRegression, parseTotalProgression } from '#app/database/shelves/completion.ts'
import { isAudioCoordinate } from '#app/lib/publication/audio-coordinates.ts'
import { isSameChapter } from '#app/lib/publication/hrefs.ts'
import { isAudioLocator } from '#app/lib/publication/locator-fractions.ts'
import type { Locator, TimedLocator } from '#app/lib/publication/locator.ts'
import { isAtEnd } from './place-rules.ts'

/* What the reader view shows and reports while a book opens. */

export const OPEN_REGRESSION_TOLERANCE = 0.02

/** The same for two locators of one place. */
export const locatorKey = ({ href, locations }: Locator): string =>
  JSON.stringify([
    href,
    locations?.progression ?? null,
    (locations?.fragments ?? []).filter((fragment) => !isAudioCoordinate(fragment)),
  ])

/** A locator that only names a chapter, such as one from the table of contents. */
const isVague = ({ locations, text }: Locator) =>
  !text?.highlight &&
  !locations?.fragments?.length &&
  (typeof locations?.progression !== 'number' || typeof locations.totalProgression !== 'number')

/**
 * What follows for the stored position when the reader shows the page to which it was sent. The start of that page is
 * stored only if the stored position is less exact ("confirm"); otherwise the book would move back a little with every
 * larger page.
 */
export function screenOpeningReport(
  stored: Locator | null,
  locator: Locator,
): 'confirm' | 'keep' | 'regression' {
  // A text that was never opened only follows its audiobook
  if (!stored || locatorKey(stored) === locatorKey(locator) || isAtEnd(stored)) return 'keep'
  // The reader only shows the text for a position in the audio
  if (isAudioLocator(stored) !== isAudioLocator(locator)) return 'keep'
  // In another edition, the same page has another fraction of the book
  if (!isVague(stored) && isSameChapter(stored.href, locator.href)) return 'keep'
  const [before, now] = [stored, locator].map(parseTotalProgression)
  if (isBackwardRegression(before, now, OPEN_REGRESSION_TOLERANCE)) return 'regression'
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
