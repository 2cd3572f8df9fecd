import { minBy } from 'es-toolkit/array'
import { once } from 'es-toolkit/function'
import { readChapter } from '#app/lib/publication/chapter-text.ts'
import { isSameChapter } from '#app/lib/publication/hrefs.ts'
import { findWords, lettersOf } from '#app/lib/publication/text-writer.ts'
import { movePlaces } from './progress.ts'

const QUOTE_LENGTH = 60
const QUOTES_TRIED = 20

/**
 * Finds the words at a share of the old text in the new one, or the next words that still exist. Returns their share.
 */
function shareInNewText(share: number, before: string, after: string): number | null {
  const at = Math.round(share * before.length)
  const letters = lettersOf(after)
  for (let tried = 0; tried < QUOTES_TRIED; tried++) {
    const quote = before.slice(at + tried * QUOTE_LENGTH, at + (tried + 1) * QUOTE_LENGTH)
    const places = [...findWords(letters, quote)].map(([from]) => from)
    const nearest = minBy(places, (from) => Math.abs(from - share * after.length))
    if (nearest !== undefined) return nearest / after.length
  }
  return null
}

/**
 * Authors who sell a story elsewhere often replace its chapters by a few lines. Then the user keeps the old text. Takes the
 * words before and after.
 */
export const isCutShort = (before: string, after: string): boolean => after.length * 2 <= before.length

/** Keeps places at the same words after the author has rewritten the chapter. `before` and `after` are its markup. */
export function keepPlaceInChapter(
  bookUuid: string,
  href: string,
  before: string,
  after: string,
): Promise<void> {
  const texts = once(() => [before, after].map((markup) => readChapter(markup).text) as [string, string])
  return movePlaces(bookUuid, (locator) => {
    if (!isSameChapter(locator.href, href)) return null
    const [old, next] = texts()
    const progression = shareInNewText(locator.locations?.progression ?? 0, old, next)
    if (progression === null) return null
    const character = Math.round(progression * next.length)
    return { ...locator, locations: { ...locator.locations, progression, character } }
  })
}

/**
 * Moves places in chapters that leave the book to the beginning of the others with which they are paired. Bookmarks and
 * highlights stay in theirs, which can come back.
 */
export const leaveRemovedChapters = (
  bookUuid: string,
  successors: readonly (readonly [removed: string, next: string])[],
): Promise<void> =>
  movePlaces(
    bookUuid,
    ({ href, type }) => {
      const [, next] = successors.find(([removed]) => isSameChapter(removed, href)) ?? []
      return next ? { href: next, type, locations: { progression: 0 } } : null
    },
    ['positionHistory'],
  )
