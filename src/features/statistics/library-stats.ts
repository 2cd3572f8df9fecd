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

function progressBySeries(books: readonly LibraryStatsBook[]): SeriesProgress[] {
  const found = new Map<string, SeriesProgress>()
  for (const book of books)
    for (const name of new Set(book.series.map((series) => series.name))) {
      const series = found.get(name) ?? { name, finished: 0, total: 0 }
      found.set(name, series)
      series.total++
      if (isFinished(book)) series.finished++
    }
  return [...found.values()]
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
