import { NEW_EPISODE_WINDOW_MS } from '#app/database/books/serials.ts'
import { seriesKey } from '#app/database/books/text.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { HomeShelfSources } from '#app/database/shelves/home-shelves.ts'
import { entryHoldsCopy, isBookDownloaded } from '#app/features/library/downloaded-formats.ts'
import { isSerial, isSerialOrShow } from '#app/features/serials/serial-kinds.ts'
import { hasLocatorProgress } from '#app/lib/publication/locator-fractions.ts'
import { isBookFinished, progressPosition } from './book-progress.ts'
import { buildHomeSeriesCards, type HomeSeriesCard, membershipsFromBooks } from './cards/series-cards.ts'
import type { HomeShelfKey } from './shelf-order.ts'

type Books = readonly EntryBook[]
export type HomeShelfBooks = Record<HomeShelfKey, Books>

export const HOME_SHELF_LIMIT = 15
const NO_BOOKS: Books = []

type Time = string | number | null | undefined
/** The database writes UTC without saying so. */
const toMs = (time: Time): number =>
  (typeof time === 'string' ? Date.parse(time.replace(/^(\S+) ([\d:.]+)$/, '$1T$2Z')) : time) || 0

/** Later times decide only between equals. */
const newestFirst = (books: Books, ...times: ((book: EntryBook) => Time)[]): EntryBook[] =>
  books.toSorted((a, b) => times.reduce((order, time) => order || toMs(time(b)) - toMs(time(a)), 0))

export const isCurrentlyReading = (book: EntryBook): boolean =>
  !isBookFinished(book) && hasLocatorProgress(progressPosition(book)?.locator)

/** Returns the same list when nothing is dropped, so that memoised shelves don't draw again. */
export const filterCurrentlyReading = (books: Books): Books =>
  books.every(isCurrentlyReading) ? books : books.filter(isCurrentlyReading)

export const hasNewEpisodes = ({ podcast }: EntryBook, now = Date.now()): boolean =>
  typeof podcast?.latestNewAt === 'number' && now - podcast.latestNewAt <= NEW_EPISODE_WINDOW_MS

/** Every unfinished book past the last finished one of its series; the series that was read last comes first. */
function getNextUp(books: Books): Books {
  const lastFinished = new Map<string, { position: number; readAt: number }>()
  for (const book of books.filter(isBookFinished))
    for (const series of book.series) {
      const key = seriesKey(series.name)
      const position = series.position ?? 0
      if (key && position > (lastFinished.get(key)?.position ?? -Infinity))
        lastFinished.set(key, { position, readAt: book.position?.timestamp ?? 0 })
    }
  return books
    .filter((book) => !isBookFinished(book))
    .flatMap((book) =>
      book.series
        .flatMap(({ name, position }) => {
          const finished = lastFinished.get(seriesKey(name))
          return finished && (position ?? 0) > finished.position ? { book, readAt: finished.readAt } : []
        })
        .slice(0, 1),
    )
    .toSorted((a, b) => b.readAt - a.readAt)
    .map(({ book }) => book)
}

export function homeListShelfBooks(
  list: { uuid: string; manualOrder: number },
  books: Books,
  limit = HOME_SHELF_LIMIT,
): Books {
  const membership = (book: EntryBook) => book.lists.find(({ uuid }) => uuid === list.uuid)
  const members = books.filter((book) => membership(book) && !isSerialOrShow(book))
  const sorted = newestFirst(members, (book) => membership(book)?.addedAt ?? book.createdAt)
  if (list.manualOrder === 1)
    sorted.sort((a, b) => (membership(a)?.position ?? 0) - (membership(b)?.position ?? 0))
  return sorted.slice(0, limit)
}

export function withPlayingFirst(books: Books, playingUuid: string | null | undefined): Books {
  const index = playingUuid ? books.findIndex((book) => entryHoldsCopy(book, playingUuid)) : -1
  return index > 0 ? [books[index]!, ...books.toSpliced(index, 1)] : books
}

const cardsBySources = new WeakMap<HomeShelfSources, HomeSeriesCard[]>()
export function seriesCardsFromSources(sources: HomeShelfSources | undefined): HomeSeriesCard[] {
  if (!sources) return []
  const cards =
    cardsBySources.get(sources) ?? buildHomeSeriesCards(sources.seriesBooks, sources.seriesMemberships)
  cardsBySources.set(sources, cards)
  return cards
}

export const shelfBooksFromSources = (sources: HomeShelfSources | undefined): HomeShelfBooks => ({
  'on-device': sources?.onDevice ?? NO_BOOKS,
  'currently-reading': filterCurrentlyReading(sources?.currentlyReading ?? NO_BOOKS),
  'next-up': getNextUp(sources?.seriesBooks ?? NO_BOOKS),
  'your-series': seriesCardsFromSources(sources).map(({ book }) => book),
  completed: sources?.completed ?? NO_BOOKS,
  'recently-added': sources?.recentlyAdded ?? NO_BOOKS,
  'new-episodes': sources?.newEpisodes ?? NO_BOOKS,
  serials: sources?.serials ?? NO_BOOKS,
  podcasts: sources?.podcasts ?? NO_BOOKS,
})

/** The same shelves from any plain list of books. */
export function getAllHomeShelfBooks(books: Books): HomeShelfBooks {
  const base = books.filter((book) => !isSerialOrShow(book))
  return {
    'on-device': newestFirst(base.filter(isBookDownloaded), (book) => book.createdAt),
    'currently-reading': newestFirst(filterCurrentlyReading(base), (book) => book.position?.timestamp),
    'next-up': getNextUp(base),
    'your-series': buildHomeSeriesCards(base, membershipsFromBooks(base)).map(({ book }) => book),
    completed: newestFirst(base.filter(isBookFinished), (book) => book.position?.timestamp ?? book.createdAt),
    'recently-added': newestFirst(base, (book) =>
      Math.min(...[book, ...book.sources].map(({ createdAt }) => toMs(createdAt))),
    ),
    'new-episodes': newestFirst(
      books.filter((book) => hasNewEpisodes(book)),
      (book) => book.podcast?.latestNewAt,
    ),
    serials: newestFirst(
      books.filter((book) => isSerial(book) && !book.hiddenFreePatreon),
      (book) => progressPosition(book)?.timestamp,
      (book) => book.ebook?.updatedAt,
      (book) => book.createdAt,
    ),
    podcasts: newestFirst(
      books.filter((book) => book.podcast),
      (book) => book.podcast?.latestPublishedAt,
      (book) => book.podcast?.addedAt,
    ),
  }
}

/** A read that failed counts as done: it only leaves its shelves empty. */
export const homeShelvesReady = (reads: readonly { data?: unknown; isError: boolean }[]): boolean =>
  reads.every(({ data, isError }) => data !== undefined || isError)
