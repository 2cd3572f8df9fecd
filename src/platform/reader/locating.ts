import { sum } from 'es-toolkit/math'
import { followLink } from '#app/lib/publication/hrefs.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { OpenPublication } from '#host/publications/manifest.ts'
import { findQuote, type ChapterText } from './document/chapter-text.ts'

/**
 * Returns the index of a locator's chapter. A document can be in the reading order twice: then the position decides.
 */
export function chapterOf({ manifest, positions }: OpenPublication, locator: Locator): number | undefined {
  const named = followLink('', locator.href)?.href ?? locator.href
  const found = manifest.readingOrder.flatMap(({ href }, index) =>
    href === locator.href || href === named ? [index] : [],
  )
  if (found.length < 2) return found[0]
  const position = locator.locations?.position ?? 0
  let before = 0
  const starts = positions.map((count) => (before += count) - count)
  return found.findLast((index) => starts[index]! < position) ?? found[0]
}

/**
 * Returns the locator in this file. Of a locator from a copy with other chapters, only the share of the book can be
 * used.
 */
export function fitToBook(book: OpenPublication, locator: Locator): Locator {
  const { totalProgression } = locator.locations ?? {}
  if (typeof totalProgression !== 'number' || chapterOf(book, locator) !== undefined) return locator
  const { manifest, positions } = book
  let left = totalProgression * sum(positions)
  const found = positions.findIndex((count) => {
    if (left < count) return true
    left -= count
    return false
  })
  const link = manifest.readingOrder.at(found)
  const progression = found < 0 ? 1 : left / positions[found]!
  return link
    ? { ...locator, href: link.href, type: link.type, locations: { progression, totalProgression } }
    : locator
}

/** Returns the element ids among a locator's fragments, which can contain positions in the audio too. */
export const elementIds = ({ locations }: Locator) =>
  (locations?.fragments ?? []).filter((fragment) => !/^(t|audioHref|audioT)=/.test(fragment))

export const elementIn = (doc: Document, id: string): Element | null =>
  doc.getElementById(id) ?? doc.getElementsByName(id)[0] ?? null

/** Returns the characters to which a locator refers, using its most exact value. A position is one character long. */
export function charactersOf(
  locator: Locator,
  doc: Document,
  chapter: ChapterText,
): [from: number, to: number] {
  const { progression = 0, character } = locator.locations ?? {}
  const { text, wholeLength } = chapter
  // Rounded up, so that the start of a numbered page isn't on the one before. Fractions are not quite exact
  const about = Math.min(Math.max(0, text.length - 1), Math.ceil(progression * wholeLength - 1e-6))
  // Written by `locatorAt`, unless the app has changed the progression since
  const exact =
    typeof character === 'number' && character === about && progression === character / wholeLength
  if (!locator.text?.highlight && exact) return [about, about + 1]
  const quoted = locator.text && findQuote(chapter, locator.text, about)
  if (quoted) return quoted
  for (const id of elementIds(locator)) {
    const element = elementIn(doc, id)
    if (!element) continue
    const from = chapter.characterAt(element, 0)
    return [from, Math.max(from + 1, chapter.characterAt(element, element.childNodes.length))]
  }
  return [about, about + 1]
}

/**
 * Returns the locator of a character. It is always the same for the same place, because the app compares locators to
 * recognise those that the view has reported.
 */
export function locatorAt(
  { manifest, positions }: OpenPublication,
  index: number,
  chapter: ChapterText | undefined,
  character: number,
  more: { fragments?: string[]; text?: Locator['text'] } = {},
): Locator {
  const { href, type, title } = manifest.readingOrder[index]!
  const progression = chapter?.text ? character / chapter.wholeLength : 0
  const count = positions[index] ?? 1
  const before = sum(positions.slice(0, index))
  return {
    href,
    type,
    ...(title && { title }),
    locations: {
      progression,
      totalProgression: (before + progression * count) / (sum(positions) || 1),
      position: before + Math.min(count - 1, Math.floor(progression * count + 1e-6)) + 1,
      ...(more.fragments?.length && { fragments: more.fragments }),
      ...(chapter && { character }),
    },
    ...(more.text && { text: more.text }),
  }
}
