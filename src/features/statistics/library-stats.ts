import { uniqBy } from 'es-toolkit/array'
import { displayNameForRows, seriesKey } from '#app/database/books/text.ts'
import type { LibraryStatsBook, LibraryStatsSource } from '#app/database/shelves/statistics-source.ts'
import { most, total } from './totals.ts'

export type LibraryStats = {
  booksFinished: number
  longestFinished: { title: string; seconds: number } | null
  /** The unfinished series with the most progress. */
  seriesProgress: SeriesProgress | null
  libraryAudioSeconds: number
  highlightCount: number
  bookmarkCount: number
}
type SeriesProgress = { name: string; finished: number; total: number }

const isFinished = ({ statusName }: LibraryStatsBook) => statusName === 'Completed'

const keyOf = ({ name }: { name: string }) => seriesKey(name) || name
/** Sources spell a series differently. Its page counts the same books. */
function progressBySeries(books: readonly LibraryStatsBook[]): SeriesProgress[] {
  const members = books.flatMap((book) =>
    uniqBy(book.series, keyOf).map(({ name }) => ({ name, isFinished: isFinished(book) })),
  )
  return [...Map.groupBy(members, keyOf).values()].map((own) => ({
    name: displayNameForRows(own),
    finished: own.filter((member) => member.isFinished).length,
    total: own.length,
  }))
}

export function deriveLibraryStats({
  books,
  highlightCount,
  bookmarkCount,
}: LibraryStatsSource): LibraryStats {
  const finished = books.filter(isFinished)
  const longest = most(finished, ({ audioSeconds }) => audioSeconds)
  const begunSeries = progressBySeries(books).filter((series) => series.finished < series.total)
  return {
    booksFinished: finished.length,
    longestFinished: longest && { title: longest.title, seconds: longest.audioSeconds },
    seriesProgress: most(begunSeries, (series) => series.finished),
    libraryAudioSeconds: total(books.map(({ audioSeconds }) => audioSeconds)),
    highlightCount,
    bookmarkCount,
  }
}
