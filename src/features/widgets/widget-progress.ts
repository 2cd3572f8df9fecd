import type { BookRow } from '#app/database/books/book-query.ts'
import {
  COMPLETION_THRESHOLD,
  isBookCompleted,
  parseTotalProgression,
} from '#app/database/shelves/completion.ts'
import type { CoverBook } from '#app/features/covers/entry-formats.ts'
import { hasLocatorProgress } from '#app/lib/publication/locator-fractions.ts'
import type { TimedLocator } from '#app/lib/publication/locator.ts'

/* Returns the progress of a book, whichever copy of it was read. */

/** The fields of a book that widgets and quick actions need. Every row that the library returns has them. */
export type ProgressBook = Omit<CoverBook, 'authors' | 'audiobook'> & {
  authors: readonly { uuid: string; name: string }[]
  status: Pick<NonNullable<BookRow['status']>, 'name'> | null
  position: TimedLocator | null
  entryPosition: TimedLocator | null
  podcast?: BookRow['podcast']
  audiobook: Pick<NonNullable<BookRow['audiobook']>, 'downloadStatus' | 'durationSeconds'> | null
}

export const placeOf = (book: ProgressBook): TimedLocator | null => book.entryPosition ?? book.position
/** Returns 0 to 1. A place in a show only tells which episode was heard: the newest comes first. */
export const progressOf = (book: ProgressBook): number | null =>
  book.podcast ? null : parseTotalProgression(placeOf(book)?.locator)

export const isStarted = (book: ProgressBook): boolean => hasLocatorProgress(placeOf(book)?.locator)
/** Returns true for a book that was read to its end, even if it isn't marked as completed. */
export const isFinished = (book: ProgressBook): boolean =>
  isBookCompleted(book) || (progressOf(book) ?? 0) >= COMPLETION_THRESHOLD

const readAt = (book: ProgressBook) => placeOf(book)?.timestamp ?? 0
export const lastReadFirst = <Book extends ProgressBook>(books: readonly Book[]): Book[] =>
  books.toSorted((a, b) => readAt(b) - readAt(a))
