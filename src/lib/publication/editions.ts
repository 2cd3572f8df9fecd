import { chapterKey } from './chapter-titles.ts'
import { extractPath, isSameChapter } from './hrefs.ts'
import { isAudioLocator } from './locator-fractions.ts'
import type { Locator } from './locator.ts'
import { onVoduroScale, pageAtShare } from './pages.ts'
import { flattenToc, type TocEntry, type TocManifest } from './toc.ts'

const chaptersOf = ({ toc }: TocManifest): TocEntry[] => flattenToc(toc).map(({ link }) => link)
const chaptersIn = (edition: TocManifest, file: string): TocEntry[] =>
  chaptersOf(edition).filter(({ href }) => href && isSameChapter(href, file))

/** Returns the file that contains the only chapter with this title, and no other chapter. */
function fileOfChapter(edition: TocManifest, title: string | undefined) {
  const key = chapterKey(title)
  const [chapter, another] = key ? chaptersOf(edition).filter((one) => chapterKey(one.title) === key) : []
  const file = edition.readingOrder?.find(({ href }) => chapter?.href && isSameChapter(href, chapter.href))
  return file && !another && chaptersIn(edition, file.href).length === 1 ? file : undefined
}

const lastNumber = (href: string) => Number(/(\d+)\D*$/.exec(extractPath(href))?.[1])

/**
 * Returns whether the place's chapter is in another file here than its own, with which another chapter begins: where names
 * only count the files, an edition with a new preface has the same ones. Other names belong to a chapter for good.
 */
function hasMovedChapter(edition: TocManifest, { href, title }: Locator): boolean {
  const here = chaptersIn(edition, href)
  const beginsChapter = here.some((chapter) => !chapter.href?.includes('#'))
  if (!beginsChapter || here.some((chapter) => chapter.title === title)) return false
  const file = fileOfChapter(edition, title)
  if (!file) return false
  const indexOf = (name: string) => edition.readingOrder!.findIndex((one) => isSameChapter(one.href, name))
  const filesApart = indexOf(file.href) - indexOf(href)
  return filesApart !== 0 && lastNumber(file.href) - lastNumber(href) === filesApart
}

/** Returns whether the book has the file that the place is in. Another edition may have other file names. */
export const isInEdition = (edition: TocManifest, place: Locator): boolean =>
  !edition.readingOrder?.length ||
  isAudioLocator(place) ||
  (edition.readingOrder.some(({ href }) => isSameChapter(href, place.href)) &&
    !hasMovedChapter(edition, place))

/**
 * Converts a place of another edition: to the only chapter with the same title, if it has a file of its own, else to
 * the same share of the book.
 */
export function placeInEdition(edition: TocManifest, place: Locator, pages: readonly Locator[]): Locator {
  if (isInEdition(edition, place)) return place
  const file = fileOfChapter(edition, place.title)
  const { type, title, text } = place
  const found = file
    ? { href: file.href, type, title, locations: { progression: place.locations?.progression ?? 0 } }
    : pageAtShare(place.locations?.totalProgression ?? 0, pages)
  return found ? onVoduroScale({ ...found, ...(text && { text }) }, pages) : place
}
