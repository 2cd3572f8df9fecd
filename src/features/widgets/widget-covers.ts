import { uniqBy } from 'es-toolkit/array'
import { bookCoverArt } from '#app/features/covers/cover-art.ts'
import { type CoverAuth, coverAuthHeaders } from '#app/features/covers/credentials.ts'
import { type CoverBook, coversForEntry } from '#app/features/covers/entry-formats.ts'
import type { WidgetSnapshot } from './widget-snapshot.ts'

/** A cover that the device downloads for its widgets and stores under this name. */
export type WidgetCoverFile = { file: string; url: string; authorization?: string }

/** In points, on the sharpest displays. */
const shownWidth = 180
const pixelRatio = 3

/** Returns the books whose covers the widgets show. */
export function widgetCoverUuids(snapshot: WidgetSnapshot): Set<string> {
  const { continueItems, currentlyReading, recent, lists, authors } = snapshot
  const ofAuthors = [...authors.mostRead, ...authors.recent].flatMap(({ book }) => book ?? [])
  const books = [
    continueItems,
    currentlyReading,
    recent,
    lists.flatMap((list) => list.books),
    ofAuthors,
  ].flat()
  return new Set(books.map(({ uuid }) => uuid))
}

/** Returns a text that changes when a cover may have changed. */
export const widgetCoversSignature = (books: readonly CoverBook[]): string =>
  books
    .map((book) =>
      [
        book.uuid,
        book.ebookCoverLocalPath,
        book.audiobookCoverLocalPath,
        book.ebookCoverUrl,
        book.audiobookCoverUrl,
        book.serverUpdatedAt,
      ].join(':'),
    )
    .toSorted()
    .join('|')

/** Returns the servers from which the covers of these books come. */
export const widgetCoverServers = (books: readonly CoverBook[]): string[] => [
  ...new Set(books.flatMap(coversForEntry).flatMap(({ book }) => book.serverUuid ?? [])),
]

export function resolveWidgetCovers({
  books,
  dataDirectory,
  auth,
}: {
  books: readonly CoverBook[]
  dataDirectory: string
  /** By server. */
  auth: ReadonlyMap<string, CoverAuth>
}): WidgetCoverFile[] {
  return uniqBy(books, ({ uuid }) => uuid).flatMap((entry) => {
    const covers = coversForEntry(entry)
    return covers.flatMap(({ book, kind }): WidgetCoverFile[] => {
      const { sources } = bookCoverArt({
        book,
        kind,
        baseUrl: book.serverBaseUrl,
        dataDirectory,
        displayWidth: shownWidth,
        pixelRatio,
      })
      const [url] = sources
      if (!url) return []
      const headers = coverAuthHeaders(url, auth.get(book.serverUuid ?? ''))
      // The widget's loader sends no other header, and Plex also accepts its token in the query
      const { Authorization: authorization, ...query } = headers ?? {}
      return [
        {
          file: entry.uuid + (covers.length > 1 && kind === 'ebook' ? '.ebook' : ''),
          url: headers && !authorization ? `${url}&${new URLSearchParams(query)}` : url,
          ...(authorization && { authorization }),
        },
      ]
    })
  })
}
