import type { Locator } from '#app/core/locator.ts'
import type { PublicationManifest } from '#app/core/manifests.ts'

export type ContentsEntry = PublicationManifest['toc'][number]

export const isSamePlace = (a: Locator, b: Locator): boolean =>
  a.href === b.href && a.locations?.position === b.locations?.position

/** The widest window shows no more of the book's positions at once. */
const positionsOnPage = 3

/** Whether more than one turned page lies between two places: a link was followed, and there is a way back to offer. */
export function isJump({ readingOrder, metadata }: PublicationManifest, from: Locator, to: Locator): boolean {
  const onTheWay = readingOrder.filter(({ properties }) => properties?.linear !== false)
  const chapterOf = ({ href }: Locator) => onTheWay.findIndex((chapter) => chapter.href === href)
  const [before, after] = [chapterOf(from), chapterOf(to)]
  // beside the way leads nothing but a link
  if (after < 0) return before >= 0
  const pagesAtOnce = metadata.presentation.layout === 'fixed' ? 2 : 1
  if (before >= 0 && Math.abs(after - before) > pagesAtOnce) return true
  const passed = (to.locations?.position ?? 0) - (from.locations?.position ?? 0)
  return Math.abs(passed) > positionsOnPage
}

export const flat = (entries: ContentsEntry[], depth = 0): (ContentsEntry & { depth: number })[] =>
  entries.flatMap((entry) => [{ ...entry, depth }, ...flat(entry.children ?? [], depth + 1)])
