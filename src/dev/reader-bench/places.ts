import type { Locator } from '#app/lib/publication/locator.ts'
import type { PublicationManifest } from '#app/lib/publication/manifests.ts'
import type { Size } from '#app/platform/reader/layout/page-size.ts'

export type ContentsEntry = PublicationManifest['toc'][number]

export const isSamePlace = (a: Locator, b: Locator): boolean =>
  a.href === b.href && a.locations?.position === b.locations?.position

/** More than a view can hold, however narrow its letters are. */
export const mostLetters = ({ width, height }: Size, letterSize: number): number =>
  (width * height) / (letterSize ** 2 * 0.5)

/** Of a chapter whose length isn't known, as it was left on its first letter. */
const positionsOnPage = 8

/** How many letters lie between two places of a chapter, or of two that follow each other. */
function lettersBetween(from: Locator, to: Locator): number | undefined {
  const letterOf = ({ locations }: Locator) => Number(locations?.character ?? 0)
  if (from.href === to.href) return Math.abs(letterOf(to) - letterOf(from))
  const [first, second] =
    (from.locations?.position ?? 0) < (to.locations?.position ?? 0) ? [from, to] : [to, from]
  const progression = first.locations?.progression ?? 0
  if (progression > 0) return letterOf(first) / progression - letterOf(first) + letterOf(second)
}

/** Whether more than one turned page lies between two places: a link was followed, and there is a way back to offer. */
export function isJump(
  { readingOrder, metadata }: PublicationManifest,
  from: Locator,
  to: Locator,
  lettersAtOnce: number,
): boolean {
  const onTheWay = readingOrder.filter(({ properties }) => properties?.linear !== false)
  const chapterOf = ({ href }: Locator) => onTheWay.findIndex((chapter) => chapter.href === href)
  const [before, after] = [chapterOf(from), chapterOf(to)]
  // beside the way leads nothing but a link
  if (after < 0) return before >= 0
  const pagesAtOnce = metadata.presentation.layout === 'fixed' ? 2 : 1
  if (before >= 0 && Math.abs(after - before) > pagesAtOnce) return true
  const letters = lettersBetween(from, to)
  if (letters !== undefined) return letters > lettersAtOnce
  return Math.abs((to.locations?.position ?? 0) - (from.locations?.position ?? 0)) > positionsOnPage
}

export const flat = (entries: ContentsEntry[], depth = 0): (ContentsEntry & { depth: number })[] =>
  entries.flatMap((entry) => [{ ...entry, depth }, ...flat(entry.children ?? [], depth + 1)])
