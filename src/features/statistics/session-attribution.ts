import type { ReadingSessionRow } from '#app/database/shelves/reading-sessions.ts'
import type { LibraryStatsBook } from '#app/database/shelves/statistics-source.ts'
import { countsTime, wasHeard } from '#app/features/history/session-time.ts'
import { most, secondsBy, secondsOf, total } from './totals.ts'

type Session = Pick<ReadingSessionRow, 'bookUuid' | 'format' | 'seconds' | 'avgSpeed'>
type Book = Pick<LibraryStatsBook, 'uuid' | 'copies' | 'title' | 'authors' | 'narrators'>
type Ranked = { name: string; seconds: number }

export type SessionAttribution = {
  totalSeconds: number
  listeningSeconds: number
  readingSeconds: number
  /** Saved by listening at a speed above 1. */
  timeSavedSeconds: number
  booksTracked: number
  topAuthor: Ranked | null
  topNarrator: Ranked | null
  topBook: Ranked | null
}

function savedSeconds({ seconds, avgSpeed }: Session): number {
  const speed = avgSpeed ?? 1
  return Number.isFinite(speed) && speed > 1 ? seconds * (speed - 1) : 0
}
const longest = (ranked: readonly Ranked[]) => most(ranked, ({ seconds }) => seconds)

/** Sums up the reading time by author, narrator and title. Sessions on linked copies count for their book. */
export function attributeSessions(sessions: readonly Session[], books: readonly Book[]): SessionAttribution {
  const counted = sessions.filter(countsTime)
  const listened = counted.filter(wasHeard)

  const known = new Map(books.flatMap((book) => [book.uuid, ...book.copies].map((uuid) => [uuid, book])))
  const byBook = (some: readonly Session[]) =>
    [...secondsBy(some, ({ bookUuid }) => known.get(bookUuid)?.uuid ?? bookUuid)].map(([uuid, seconds]) => ({
      book: known.get(uuid),
      seconds,
    }))
  const tracked = byBook(counted)
  /** Each author or narrator of a book gets all of its time. */
  const topPerson = (read: typeof tracked, role: 'authors' | 'narrators') => {
    const credits = read.flatMap(({ book, seconds }) =>
      (book?.[role] ?? []).map(({ name }) => ({ name, seconds })),
    )
    const people = secondsBy(credits, ({ name }) => name)
    return longest([...people].map(([name, seconds]) => ({ name, seconds })))
  }
  return {
    totalSeconds: secondsOf(counted),
    listeningSeconds: secondsOf(listened),
    readingSeconds: secondsOf(counted.filter((session) => !wasHeard(session))),
    timeSavedSeconds: total(listened.map(savedSeconds)),
    booksTracked: tracked.length,
    topAuthor: topPerson(tracked, 'authors'),
    topNarrator: topPerson(byBook(listened), 'narrators'),
    topBook: longest(
      tracked.flatMap(({ book, seconds }) => (book?.title ? { name: book.title, seconds } : [])),
    ),
  }
}
