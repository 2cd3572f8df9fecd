import { readBook, readBookPositions } from '#app/features/playback/cached-reads.ts'
import { describeSpot } from '#app/features/positions/spot-descriptions.ts'
import { isAudioLocator } from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { pageNumberOf } from '#app/lib/publication/pages.ts'
import {
  getFallbackChapterTitle,
  getHrefChapterTitle,
  ownManifest,
  resolveBookToc,
} from '#app/lib/publication/toc.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { type Bookmark, getEntryBookmarks, getEntryHighlights, type Highlight } from './annotations.ts'
import { inReadingOrder, inThisEdition } from './editions.ts'

/** A bookmark or highlight, as the book's page lists it. */
export type NoteRow = {
  uuid: string
  /** The copy in which it opens. */
  bookUuid: string
  locator: Locator
  title: string
  /** The highlighted text. */
  subtitle?: string
  page: number | null
}
export type EntryNotes = { bookmarks: NoteRow[]; highlights: NoteRow[] }

async function rowsOf(
  marks: readonly (Bookmark | Highlight)[],
  readUuid: string | undefined,
  dispatch: AppDispatch,
): Promise<NoteRow[]> {
  const byCopy = Map.groupBy(marks, ({ bookUuid, locator }) =>
    readUuid && !isAudioLocator(locator) ? readUuid : bookUuid,
  )
  const rows = await Promise.all(
    [...byCopy].map(async ([bookUuid, found]) => {
      const copy = await readBook(dispatch, bookUuid)
      const { toc } = resolveBookToc(copy, 'text')
      const format = copy?.ebook?.manifest ? 'ebook' : 'readaloud'
      const pages = copy?.[format] ? await readBookPositions(dispatch, { bookUuid, format }) : null
      const describe = (locator: Locator) =>
        isAudioLocator(locator)
          ? describeSpot('audio', locator, ownManifest(copy, 'audio'))
          : getHrefChapterTitle(locator.href, toc)
      return (await inThisEdition(found, bookUuid, dispatch)).map(({ uuid, locator }) => ({
        uuid,
        bookUuid,
        locator,
        title: describe(locator) ?? locator.title ?? getFallbackChapterTitle(locator.href),
        subtitle: locator.text?.highlight || undefined,
        page: pageNumberOf(locator, pages),
      }))
    }),
  )
  return inReadingOrder(rows.flat())
}

/**
 * Returns the marks of all copies of a book, whichever of them is asked. Those in the text open in the copy `readUuid`, if
 * one can be read; those that were set while listening open in their recording.
 */
export async function readEntryNotes(
  { bookUuid, readUuid }: { bookUuid: string; readUuid?: string },
  dispatch: AppDispatch,
): Promise<EntryNotes> {
  return {
    bookmarks: await rowsOf(await getEntryBookmarks(bookUuid), readUuid, dispatch),
    highlights: await rowsOf(await getEntryHighlights(bookUuid), readUuid, dispatch),
  }
}
