import { useMemo } from 'react'
import { locateLink } from '#app/core/native/native-player.ts'
import { withoutFragment } from '#app/lib/publication/hrefs.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { flattenToc, type Toc } from '#app/lib/publication/toc.ts'
import { useLoaded } from '#app/ui/hooks/use-loaded.ts'
import { mapTocToPositionIndices, type PositionChapterRange } from './chapters.ts'
import { ensurePublicationOpen } from './open/open-context.ts'

type TextFormat = 'ebook' | 'readaloud'

/** By its link, the page on which a chapter begins, counted from 0. Only for chapters that share a file. */
export type ChapterPages = ReadonlyMap<string, number>

async function locateChapters(bookUuid: string, toc: Toc, format?: TextFormat): Promise<ChapterPages> {
  const hrefs = flattenToc(toc).flatMap(({ link }) => link.href ?? [])
  const inFile = Map.groupBy(hrefs, withoutFragment)
  const shared = hrefs.filter((href) => href.includes('#') && inFile.get(withoutFragment(href))!.length > 1)
  if (shared.length && format) await ensurePublicationOpen(bookUuid, format)
  const pages = await Promise.all(
    shared.map(async (href) => [href, (await locateLink(bookUuid, { href }))?.locations?.position] as const),
  )
  return new Map(pages.flatMap(([href, page]) => (page ? [[href, page - 1]] : [])))
}
/** `format` is needed for a book on this device that may not be open yet. */
export const useChapterPages = (
  bookUuid: string | undefined,
  toc: Toc,
  format?: TextFormat,
): ChapterPages | undefined =>
  useLoaded(locateChapters, bookUuid && toc?.length ? [bookUuid, toc, format] : null).currentData

/** The chapter that holds the place, among chapters of one file. Until their pages are known, the first one. */
export function chapterHolding<Chapter extends { href?: string }>(
  place: Locator,
  inFile: readonly Chapter[],
  pages: ChapterPages | undefined,
): Chapter | undefined {
  const page = (place.locations?.position ?? 1) - 1
  return inFile.findLast(({ href = '' }) => (pages?.get(href) ?? Infinity) <= page) ?? inFile[0]
}

/** The chapters of an open book's text by their pages. */
export function useTextChapters(
  bookUuid: string | undefined,
  toc: Toc,
  positions: readonly Locator[] | null | undefined,
): PositionChapterRange[] {
  const pages = useChapterPages(bookUuid, toc)
  return useMemo(
    () =>
      positions
        ? mapTocToPositionIndices(
            toc,
            positions.map(({ href }) => href),
            pages,
          )
        : [],
    [toc, positions, pages],
  )
}
