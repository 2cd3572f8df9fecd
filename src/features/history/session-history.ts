import type { ReadingSessionRow } from '#app/database/shelves/reading-sessions.ts'
import { secondsBy, secondsOf } from '#app/features/statistics/totals.ts'
import { daysUntil, midnightOf } from '#app/lib/time/days.ts'
import { countsTime } from './session-time.ts'

/* Summarises reading sessions: how long, when, and in which format. Times are milliseconds since 1970. */

type Session = Omit<ReadingSessionRow, 'bookUuid' | 'avgSpeed' | 'createdAt' | 'updatedAt'> & {
  bookUuid?: string | null
}
type SessionEntry = {
  uuid: string
  bookUuid: string | null
  startedAt: number
  endedAt: number
  seconds: number
  format: string
  underSleepTimer: boolean
}
export type SecondsByFormat = Record<string, number>
export type HistoryDay = {
  /** Midnight in the user's time zone. */
  dayStartMs: number
  seconds: number
  sessionCount: number
  secondsByFormat: SecondsByFormat
  /** Newest first, as in the other lists. */
  entries: SessionEntry[]
}
export type BookSessionHistory = {
  summary: {
    sessionCount: number
    totalSeconds: number
    dayCount: number
    longestSessionSeconds: number
    firstStartedAt: number | null
    lastEndedAt: number | null
  }
  entries: SessionEntry[]
  secondsByFormat: SecondsByFormat
  days: HistoryDay[]
  /** Oldest first, up to today, including days without a session. */
  last30Days: { dayStartMs: number; seconds: number }[]
}

const byFormat = (entries: readonly SessionEntry[]): SecondsByFormat =>
  Object.fromEntries(secondsBy(entries, ({ format }) => format))

export function deriveBookSessionHistory(
  sessions: readonly Session[],
  now: number = Date.now(),
): BookSessionHistory {
  const entries = sessions
    .filter(countsTime)
    .map(({ uuid, bookUuid = null, startedAt, endedAt, seconds, format, sleepSeconds }) => ({
      uuid,
      bookUuid,
      startedAt,
      endedAt,
      seconds,
      format,
      underSleepTimer: sleepSeconds > 0,
    }))
    .toSorted((a, b) => b.startedAt - a.startedAt)

  const byDay = Map.groupBy(entries, ({ startedAt }) => midnightOf(startedAt))
  const days = [...byDay].map(([dayStartMs, ofDay]) => ({
    dayStartMs,
    seconds: secondsOf(ofDay),
    sessionCount: ofDay.length,
    secondsByFormat: byFormat(ofDay),
    entries: ofDay,
  }))
  return {
    summary: {
      sessionCount: entries.length,
      totalSeconds: secondsOf(entries),
      dayCount: days.length,
      longestSessionSeconds: entries.reduce((longest, { seconds }) => Math.max(longest, seconds), 0),
      firstStartedAt: entries.at(-1)?.startedAt ?? null,
      lastEndedAt: entries.length
        ? entries.reduce((last, { endedAt }) => Math.max(last, endedAt), -Infinity)
        : null,
    },
    entries,
    secondsByFormat: byFormat(entries),
    days,
    last30Days: daysUntil(now, 30).map((dayStartMs) => ({
      dayStartMs,
      seconds: secondsOf(byDay.get(dayStartMs) ?? []),
    })),
  }
}

export type SeriesHistory = Pick<BookSessionHistory, 'summary' | 'secondsByFormat' | 'last30Days'> & {
  /** The books with sessions, in the order of the series. */
  books: { entryUuid: string; seconds: number; sessionCount: number }[]
}

/** `entryOfBook` maps each copy of the series' books to its entry. */
export function deriveSeriesHistory(
  sessions: readonly Session[],
  entryOfBook: ReadonlyMap<string, string>,
  entryUuids: readonly string[],
  now: number = Date.now(),
): SeriesHistory {
  const entryOf = ({ bookUuid }: { bookUuid?: string | null }) => entryOfBook.get(bookUuid ?? '')
  const ofSeries = sessions.filter((session) => entryOf(session) !== undefined)
  const { summary, secondsByFormat, last30Days, entries } = deriveBookSessionHistory(ofSeries, now)
  const places = new Map(entryUuids.map((uuid, place) => [uuid, place]))
  const placeOf = (entryUuid: string) => places.get(entryUuid) ?? entryUuids.length
  const books = [...Map.groupBy(entries, (entry) => entryOf(entry)!)].map(([entryUuid, ofBook]) => ({
    entryUuid,
    seconds: secondsOf(ofBook),
    sessionCount: ofBook.length,
  }))
  return {
    summary,
    books: books.toSorted((a, b) => placeOf(a.entryUuid) - placeOf(b.entryUuid)),
    secondsByFormat,
    last30Days,
  }
}
