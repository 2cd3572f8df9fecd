import { countBy } from 'es-toolkit/array'
import { seriesKey } from '#app/database/books/text.ts'
import type { SeriesMembership } from '#app/database/entries/counts.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import {
  buildSeriesRun,
  type SeriesEntryFacts,
  seriesInProgress,
  type SeriesRun,
} from '#app/features/history/series-run.ts'
import { isBookFinished, progressFraction, progressPosition } from '#app/features/shelves/book-progress.ts'

/** `book` is where the reader left off. */
export type HomeSeriesCard = {
  key: string
  name: string
  seriesUuid: string
  run: SeriesRun
  book: EntryBook
}

export const entryFactsFromBook = (book: EntryBook, position: number | null): SeriesEntryFacts => ({
  uuid: book.uuid,
  title: book.title,
  position,
  progress: progressFraction(book),
  completed: isBookFinished(book),
  lastActivityAt: progressPosition(book)?.timestamp || null,
})

export const membershipsFromBooks = (books: readonly EntryBook[]): SeriesMembership[] =>
  books.flatMap((book) =>
    book.series.map(({ uuid, name, position }) => ({
      bookUuid: book.uuid,
      seriesUuid: uuid,
      seriesName: name,
      position,
    })),
  )

export function lowestPosition(memberships: readonly SeriesMembership[]): number | null {
  const positions = memberships.flatMap(({ position }) => position ?? [])
  return positions.length ? Math.min(...positions) : null
}

/** Sources spell a series differently: the most common spelling wins, then the longest. */
const commonName = (memberships: readonly SeriesMembership[]): string =>
  Object.entries(countBy(memberships, ({ seriesName }) => seriesName)).toSorted(
    ([a, timesA], [b, timesB]) => timesB - timesA || b.length - a.length || a.localeCompare(b),
  )[0]?.[0] ?? ''

/** One card for each series in progress, the last read first. A membership may name any copy of an entry. */
export function buildHomeSeriesCards(
  books: readonly EntryBook[],
  memberships: readonly SeriesMembership[],
  limit = 15,
): HomeSeriesCard[] {
  const owners = new Map(books.map((book) => [book.uuid, book]))
  for (const book of books)
    for (const { bookUuid } of book.sources) if (!owners.has(bookUuid)) owners.set(bookUuid, book)

  const groups = Map.groupBy(
    memberships.filter(({ bookUuid }) => owners.has(bookUuid)),
    ({ seriesName }) => seriesKey(seriesName),
  )
  groups.delete('')
  const series = [...groups].map(([key, members]) => {
    const byEntry = Map.groupBy(members, ({ bookUuid }) => owners.get(bookUuid)!)
    const run = buildSeriesRun(
      [...byEntry].map(([book, own]) => entryFactsFromBook(book, lowestPosition(own))),
    )
    return { key, members, byEntry, run }
  })
  return seriesInProgress(series)
    .slice(0, limit)
    .map(({ key, members, byEntry, run }) => {
      const book = owners.get(run.leftOff!.uuid)!
      const rows = byEntry.get(book)!
      const { seriesUuid } = rows.findLast(({ bookUuid }) => bookUuid === book.uuid) ?? rows[0]!
      return { key, name: commonName(members), seriesUuid, run, book }
    })
}
