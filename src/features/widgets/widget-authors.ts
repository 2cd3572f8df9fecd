import type { SessionAuthor } from '#app/database/shelves/reading-sessions.ts'
import { booksInProgress, type Durations, toListBook, type WidgetListBook } from './widget-books.ts'
import { lastReadFirst, placeOf, type ProgressBook } from './widget-progress.ts'

export type SessionAuthors = { mostRead: readonly SessionAuthor[]; recent: readonly SessionAuthor[] }
type Author = Omit<SessionAuthor, 'lastAt'> & { lastAt: number | null }
export type WidgetAuthor = Author & { book: WidgetListBook | null; isReading: boolean }
export type WidgetAuthors = { mostRead: WidgetAuthor[]; recent: WidgetAuthor[] }

const authorLimit = 6

const hasAuthor = (book: ProgressBook, author: string) => book.authors.some(({ name }) => name === author)

/** Returns the authors of the latest sessions and of the books that were opened since, the last read first. */
function recentAuthors({ mostRead, recent }: SessionAuthors, books: readonly ProgressBook[]): Author[] {
  const authors = new Map<string, Author>(recent.map((author) => [author.name, author]))
  for (const book of books) {
    const readAt = placeOf(book)?.timestamp
    if (!readAt) continue
    for (const { uuid, name } of book.authors) {
      const known = authors.get(name)
      const seconds = known?.seconds ?? mostRead.find((author) => author.name === name)?.seconds ?? 0
      const lastAt = Math.max(known?.lastAt ?? 0, readAt)
      authors.set(name, { uuid: known?.uuid ?? uuid, name, seconds, lastAt })
    }
  }
  return [...authors.values()].toSorted((a, b) => (b.lastAt ?? 0) - (a.lastAt ?? 0))
}

/** Returns the authors, each with a book to continue, or else the one that was read last. */
export function buildWidgetAuthors({
  sessionAuthors,
  progressBooks,
  durations,
}: {
  sessionAuthors: SessionAuthors
  progressBooks: readonly ProgressBook[]
  durations: Durations
}): WidgetAuthors {
  const reading = booksInProgress(progressBooks)
  const opened = lastReadFirst(progressBooks)
  const shown = (authors: readonly Author[]) =>
    authors.slice(0, authorLimit).map((author): WidgetAuthor => {
      const current = reading.find((book) => hasAuthor(book, author.name))
      const book = current ?? opened.find((one) => hasAuthor(one, author.name))
      return {
        ...author,
        seconds: Math.round(author.seconds),
        book: book ? toListBook(book, durations) : null,
        isReading: !!current,
      }
    })
  return { mostRead: shown(sessionAuthors.mostRead), recent: shown(recentAuthors(sessionAuthors, opened)) }
}
