import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { HomeShelfSources } from '#app/database/shelves/home-shelves.ts'
import { entryHoldsCopy } from '#app/features/library/downloaded-formats.ts'
import { hasLocatorProgress } from '#app/lib/publication/locator-fractions.ts'
import { isBookFinished, progressPosition } from './book-progress.ts'
import type { HomeSeriesShelves } from './series-shelves.ts'
import type { HomeShelfKey } from './shelf-order.ts'

type Books = readonly EntryBook[]
export type HomeShelfBooks = Record<HomeShelfKey, Books>

export const HOME_SHELF_LIMIT = 15
const NO_BOOKS: Books = []

const isCurrentlyReading = (book: EntryBook): boolean =>
  !isBookFinished(book) && hasLocatorProgress(progressPosition(book)?.locator)

/** Returns the same array when nothing is dropped, so that memoised shelves don't render again. */
const filterCurrentlyReading = (books: Books): Books =>
  books.every(isCurrentlyReading) ? books : books.filter(isCurrentlyReading)

export function withPlayingFirst(books: Books, playingUuid: string | null | undefined): Books {
  const index = playingUuid ? books.findIndex((book) => entryHoldsCopy(book, playingUuid)) : -1
  return index > 0 ? [books[index]!, ...books.toSpliced(index, 1)] : books
}

export const shelfBooksFromSources = (
  sources: HomeShelfSources | undefined,
  series: HomeSeriesShelves | undefined,
): HomeShelfBooks => ({
  'on-device': sources?.onDevice ?? NO_BOOKS,
  'currently-reading': filterCurrentlyReading(sources?.currentlyReading ?? NO_BOOKS),
  'next-up': series?.nextUp ?? NO_BOOKS,
  'your-series': series?.cards.map(({ book }) => book) ?? NO_BOOKS,
  completed: sources?.completed ?? NO_BOOKS,
  'recently-added': sources?.recentlyAdded ?? NO_BOOKS,
  'new-episodes': sources?.newEpisodes ?? NO_BOOKS,
  serials: sources?.serials ?? NO_BOOKS,
  podcasts: sources?.podcasts ?? NO_BOOKS,
})

/** Returns the number of books on the shelves of which only the first books are loaded. */
export const shelfTotals = ({ totals }: Pick<HomeShelfSources, 'totals'> = {}): Partial<
  Record<HomeShelfKey, number>
> => ({
  'on-device': totals?.onDevice,
  'currently-reading': totals?.currentlyReading,
  completed: totals?.completed,
  'recently-added': totals?.recentlyAdded,
  'new-episodes': totals?.newEpisodes,
  serials: totals?.serials,
  podcasts: totals?.podcasts,
})

/** A failed query counts as ready: its shelves stay empty. */
export const homeShelvesReady = (reads: readonly { data?: unknown; isError: boolean }[]): boolean =>
  reads.every(({ data, isError }) => data !== undefined || isError)
