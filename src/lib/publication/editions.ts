import { chapterKey } from './chapter-titles.ts'
import { isSameChapter } from './hrefs.ts'
import { isAudioLocator } from './locator-fractions.ts'
import type { Locator } from './locator.ts'
import { onVoduroScale, pageAtShare } from './pages.ts'
import { flattenToc, type TocManifest } from './toc.ts'

/** Returns whether the book has the file that the place is in. Another edition may have other file names. */
export const isInEdition = ({ readingOrder }: TocManifest, place: Locator): boolean =>
  !readingOrder?.length ||
  isAudioLocator(place) ||
  readingOrder.some(({ href }) => isSameChapter(href, place.href))

/**
 * Converts a place of another edition: to the only chapter with the same title, if it has a file of its own, else to
 * the same share of the book.
 */
export function placeInEdition(edition: TocManifest, place: Locator, pages: readonly Locator[]): Locator {
  if (isInEdition(edition, place)) return place
  const entries = flattenToc(edition.toc ?? []).map(({ link }) => link)
  const key = chapterKey(place.title)
  const [chapter, another] = key ? entries.filter(({ title }) => chapterKey(title) === key) : []
  const file = edition.readingOrder?.find(({ href }) => chapter?.href && isSameChapter(href, chapter.href))
  const isWhole =
    file && !another && entries.filter(({ href }) => href && isSameChapter(href, file.href)).length === 1
  const { type, title, text } = place
  const found = isWhole
    ? { href: file.href, type, title, locations: { progression: place.locations?.progression ?? 0 } }
    : pageAtShare(place.locations?.totalProgression ?? 0, pages)
  return found ? onVoduroScale({ ...found, ...(text && { text }) }, pages) : place
}
