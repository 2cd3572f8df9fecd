import { sortBy } from 'es-toolkit/array'
import { isEqual } from 'es-toolkit/predicate'
import { isSameChapter } from '#app/lib/publication/hrefs.ts'
import { isAudioLocator, parseFragmentsTime } from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { lettersOf } from '#app/lib/publication/text-writer.ts'

/** How many letters beside two passages must be the same. Editions differ in what they quote, and how much of it. */
const CONTEXT_LETTERS = 15
/** How far apart the same place can be in two copies, as a share of its chapter. */
const SAME_PROGRESSION = 0.002
const SAME_SECONDS = 1

const letters = (text = '') => lettersOf(text).letters.toLowerCase()
/** Returns whether two quotes of the text beside a passage agree. Undefined if one of them is missing. */
function haveSameContext(a: Locator['text'], b: Locator['text']): boolean | undefined {
  const [[beforeA, afterA], [beforeB, afterB]] = [a, b].map((text) => [
    letters(text?.before).slice(-CONTEXT_LETTERS),
    letters(text?.after).slice(0, CONTEXT_LETTERS),
  ]) as [[string, string], [string, string]]
  if (!(beforeA && beforeB) && !(afterA && afterB)) return undefined
  const isBeforeSame = beforeA.endsWith(beforeB) || beforeB.endsWith(beforeA)
  return isBeforeSame && (afterA.startsWith(afterB) || afterB.startsWith(afterA))
}

const isNear = (a: Locator, b: Locator) =>
  isSameChapter(a.href, b.href) &&
  Math.abs((a.locations?.progression ?? 0) - (b.locations?.progression ?? 0)) <= SAME_PROGRESSION

/** Returns whether two marks are at the same place of the book, in copies whose files can differ. */
function isSameMark(a: Locator, b: Locator): boolean {
  if (isAudioLocator(a) !== isAudioLocator(b)) return false
  if (isAudioLocator(a)) {
    const seconds = [a, b].map(({ locations }) => parseFragmentsTime(locations?.fragments) ?? 0)
    return isSameChapter(a.href, b.href) && Math.abs(seconds[0]! - seconds[1]!) <= SAME_SECONDS
  }
  const words = letters(a.text?.highlight)
  if (words !== letters(b.text?.highlight)) return false
  const isSameText = words ? haveSameContext(a.text, b.text) : undefined
  return isSameText ?? isNear(a, b)
}

type Mark = { bookUuid: string; locator: Locator }
/**
 * Returns whether two copies have the same mark, or one copy has it twice, since it got those of a deleted one. Then the
 * entry shows one of them, and both are changed together.
 */
export const areTwins = ({ bookUuid, locator }: Mark, other: Mark): boolean =>
  isSameMark(locator, other.locator) &&
  // Bookmarks of one copy can be on successive pages, and a refrain can be highlighted each time
  (bookUuid !== other.bookUuid ||
    (locator.text?.highlight
      ? isNear(locator, other.locator)
      : isEqual(locator.locations, other.locator.locations)))

/**
 * Returns the marks of an entry, given from the oldest on, each of them once: that of this copy, if it has one, and the
 * newest, as a passage that is highlighted again gets the new colour.
 */
export function withoutTwins<T extends Mark>(marks: readonly T[], bookUuid: string): T[] {
  const keptByWords = new Map<string, T[]>()
  return sortBy(marks.toReversed(), [(mark) => mark.bookUuid !== bookUuid]).filter((mark) => {
    // A book can have thousands of marks. In a text, only those of the same words can be twins
    const words = isAudioLocator(mark.locator) ? '' : letters(mark.locator.text?.highlight)
    const kept = keptByWords.get(words) ?? []
    if (kept.some((other) => areTwins(mark, other))) return false
    kept.push(mark)
    keptByWords.set(words, kept)
    return true
  })
}
