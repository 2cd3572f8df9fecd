import { displayNameForRows } from '#app/database/books/text.ts'
import type { SeriesMembership } from '#app/database/entries/counts.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { SeriesPlace } from '#app/database/shelves/series-places.ts'
import {
  buildSeriesRun,
  type SeriesEntryFacts,
  seriesInProgress,
  type SeriesRun,
} from '#app/features/history/series-run.ts'
import { isBookFinished, progressFraction, progressPosition } from '#app/features/shelves/book-progress.ts'

/** `book` is the one at which the user left off. */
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
  serverUuid: book.serverUuid,
  position,
  progress: progressFraction(book),
  completed: isBookFinished(book),
  lastActivityAt: progressPosition(book)?.timestamp || null,
})

export function lowestPosition(memberships: readonly SeriesMembership[]): number | null {
  const positions = memberships.flatMap(({ position }) => position ?? [])
  return positions.length ? Math.min(...positions) : null
}

/**
 * Returns one card for each series in progress, the last read first. `bookUuid` is the entry at which the user left
 * off.
 */
export function buildHomeSeriesCards(places: readonly SeriesPlace[], limit = 15) {
  const series = [...Map.groupBy(places, ({ seriesKey }) => seriesKey)].map(([key, members]) => {
    const byEntry = Map.groupBy(members, ({ uuid }) => uuid)
    const facts = [...byEntry.values()].map((own) => ({ ...own[0]!, position: lowestPosition(own) }))
    return { key, members, byEntry, run: buildSeriesRun(facts) }
  })
  return seriesInProgress(series)
    .slice(0, limit)
    .map(({ key, members, byEntry, run }) => {
      const { uuid } = run.leftOff!
      const rows = byEntry.get(uuid)!
      const { seriesUuid } = rows.findLast(({ bookUuid }) => bookUuid === uuid) ?? rows[0]!
      const name = displayNameForRows(members.map(({ seriesName }) => ({ name: seriesName })))
      return { key, name, seriesUuid, run, bookUuid: uuid }
    })
}
