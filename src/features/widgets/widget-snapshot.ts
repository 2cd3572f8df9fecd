import type { ReadingSessionRow } from '#app/database/shelves/reading-sessions.ts'
import type { Highlight } from '#app/features/reader/contents/annotations.ts'
import { shownProgress } from './continue-snapshot.ts'
import {
  buildWidgetAuthors,
  type SessionAuthors,
  type WidgetAuthor,
  type WidgetAuthors,
} from './widget-authors.ts'
import {
  booksInProgress,
  type Durations,
  toContinueItem,
  toListBook,
  type WidgetContinueItem,
  type WidgetListBook,
} from './widget-books.ts'
import { lastReadFirst, type ProgressBook } from './widget-progress.ts'
import { buildWidgetStats, type WidgetStats } from './widget-stats.ts'

/* Everything that home-screen widgets show, in one record, because they can't read the app's library. */

type List<Book> = { uuid: string; name: string; count: number; books: Book[] }
type WidgetHighlight = {
  uuid: string
  bookUuid: string
  bookTitle: string
  chapterTitle: string | null
  text: string
  createdAt: string
}
export type WidgetSnapshot = {
  /** Milliseconds. */
  updatedAt: number
  continueItems: WidgetContinueItem[]
  currentlyReading: WidgetListBook[]
  recent: WidgetListBook[]
  lists: List<WidgetListBook>[]
  stats: WidgetStats
  highlights: WidgetHighlight[]
  authors: WidgetAuthors
}
export type WidgetSnapshotInput = {
  progressBooks: readonly (ProgressBook & { sources: readonly { bookUuid: string }[] })[]
  lists: readonly List<ProgressBook>[]
  sessions: readonly ReadingSessionRow[]
  /** Newest first. */
  highlights: readonly Pick<Highlight, 'uuid' | 'bookUuid' | 'locator' | 'createdAt'>[]
  goalMinutes: number | null
  /** The open book. */
  currentSessionUuid: string | null
  sessionAuthors?: SessionAuthors
  durations?: Durations
  now?: number
}

const itemLimit = 6
export const WIDGET_BOOK_LIMIT = 8
const highlightLimit = 5

const nobody: SessionAuthors = { mostRead: [], recent: [] }

export function buildWidgetSnapshot({
  progressBooks,
  lists,
  sessions,
  highlights,
  goalMinutes,
  currentSessionUuid,
  sessionAuthors = nobody,
  durations = {},
  now = Date.now(),
}: WidgetSnapshotInput): WidgetSnapshot {
  const reading = booksInProgress(progressBooks)
  const listBooks = (books: readonly ProgressBook[]) =>
    books.slice(0, WIDGET_BOOK_LIMIT).map((book) => toListBook(book, durations))
  // A highlight may be in any copy of the book
  const titles = new Map(
    progressBooks.flatMap(({ uuid, title, sources }) =>
      [{ bookUuid: uuid }, ...sources].map(({ bookUuid }) => [bookUuid, title]),
    ),
  )
  return {
    updatedAt: now,
    continueItems: reading
      .slice(0, itemLimit)
      .map((book) => toContinueItem(book, durations, currentSessionUuid)),
    currentlyReading: listBooks(reading),
    recent: listBooks(lastReadFirst(progressBooks)),
    lists: lists.map(({ uuid, name, count, books }) => ({ uuid, name, count, books: listBooks(books) })),
    stats: buildWidgetStats(sessions, goalMinutes, now),
    highlights: highlights
      .flatMap(({ uuid, bookUuid, locator, createdAt }): WidgetHighlight[] => {
        const text = locator.text?.highlight?.trim()
        const chapterTitle = locator.title?.trim() || null
        return text
          ? [{ uuid, bookUuid, bookTitle: titles.get(bookUuid) ?? '', chapterTitle, text, createdAt }]
          : []
      })
      .slice(0, highlightLimit),
    authors: buildWidgetAuthors({ sessionAuthors, progressBooks, durations }),
  }
}

const flag = (on: boolean) => (on ? '1' : '0')
const booksText = (books: readonly WidgetListBook[]) =>
  books.map(({ uuid, progress }) => `${uuid}:${shownProgress(progress)}`).join(',')
const authorsText = (authors: readonly WidgetAuthor[]) =>
  authors
    .map(({ uuid, book, isReading }) =>
      [uuid, book?.uuid ?? '', shownProgress(book?.progress), flag(isReading)].join(':'),
    )
    .join(',')

/**
 * Returns a text that changes when the widgets would look different. A changed title alone is sent with the next other
 * change.
 */
export function widgetSnapshotSignature(snapshot: WidgetSnapshot): string {
  const { continueItems, currentlyReading, recent, lists, stats, highlights, authors } = snapshot
  return [
    continueItems
      .map(({ uuid, progress, isCurrentSession, chapterTitle }) =>
        [uuid, shownProgress(progress), flag(isCurrentSession), chapterTitle ?? ''].join(':'),
      )
      .join(','),
    booksText(currentlyReading),
    booksText(recent),
    lists.map(({ uuid, count, books }) => [uuid, count, booksText(books)].join(':')).join(';'),
    [
      stats.streakDays,
      stats.todayMinutes,
      stats.goalMinutes ?? '',
      stats.weekDaysMet.map(flag).join(''),
    ].join(':'),
    highlights.map(({ uuid }) => uuid).join(','),
    authorsText(authors.mostRead),
    authorsText(authors.recent),
  ].join('|')
}
