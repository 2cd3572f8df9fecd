import { maxBy } from 'es-toolkit/array'
import { useMemo } from 'react'
import { EMPTY_BOOKS } from '#app/database/books/book-query.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { bookOrdinalLabel } from '#app/features/history/labels.ts'
import { buildSeriesRun } from '#app/features/history/series-run.ts'
import { useGetBooksByUuidsQuery } from '#app/features/library/book-endpoints.ts'
import { useListLibraryBookIndexQuery } from '#app/features/library/index-endpoints.ts'
import { entryFactsFromBook } from '#app/features/shelves/cards/series-cards.ts'
import { relationFeedScope } from '#app/features/shelves/grids/use-book-scope-filters.ts'

const MOST_BOOKS_READ = 50

function commonAuthor(books: readonly EntryBook[]): string | null {
  const names = books.flatMap(({ authors }) => authors[0]?.name.trim() || [])
  return maxBy([...Map.groupBy(names, (name) => name)], ([, times]) => times.length)?.[0] ?? null
}

/** Returns the books of a series, which can have several rows, in reading order. */
export function useSeriesBooks(uuid: string, seriesUuids: readonly string[]) {
  const { currentData: index } = useListLibraryBookIndexQuery({
    relation: { kind: 'series', uuid, seriesUuids },
    ...relationFeedScope('series'),
  })
  const uuids = index?.slice(0, MOST_BOOKS_READ).map((row) => row.uuid) ?? []
  const { data } = useGetBooksByUuidsQuery({ uuids }, { skip: !uuids.length })
  const rows = (uuids.length && data) || EMPTY_BOOKS
  return useMemo(() => {
    // The index contains each entry's lowest position among all its copies and all spellings of the series
    const positions = new Map(index?.map((row) => [row.uuid, row.seriesPosition]))
    const byUuid = new Map(rows.map((book) => [book.uuid, book]))
    const run = buildSeriesRun(rows.map((book) => entryFactsFromBook(book, positions.get(book.uuid) ?? null)))
    return {
      run,
      byUuid,
      books: run.entries.flatMap((entry) => byUuid.get(entry.uuid) ?? []),
      count: index?.length ?? 0,
      author: commonAuthor(rows),
      ordinalOf: (book: EntryBook) => bookOrdinalLabel(positions.get(book.uuid)),
    }
  }, [index, rows])
}
