import { expect, onTestFinished, test, vi } from 'vitest'
import type { BookFormat } from '#app/database/schema.ts'
import { shortDateLabel } from '#app/features/statistics/labels.ts'
import { formatClockTime, midnightOf } from '#app/lib/time/days.ts'
import { bookOrdinalLabel, dayLabel, formatSessionDuration, sessionFormatLabel } from './labels.ts'
import { deriveBookSessionHistory, deriveSeriesHistory } from './session-history.ts'

/** The last noon of a month that has a day of 23 hours in many places. */
const now = new Date(2026, 2, 31, 12).getTime()
const daysAgo = (days: number) => new Date(2026, 2, 31 - days, 12).getTime()
let count = 0
const session = (
  startedAt: number,
  seconds: number,
  {
    format = 'ebook',
    sleepSeconds = 0,
    bookUuid = 'a',
  }: { format?: BookFormat; sleepSeconds?: number; bookUuid?: string } = {},
) => ({
  uuid: `${++count}`,
  bookUuid,
  format,
  startedAt,
  endedAt: startedAt + seconds * 1000,
  seconds,
  sleepSeconds,
})

test('a history sums up sessions, days and formats', () => {
  const sessions = [
    session(daysAgo(29), 60),
    session(daysAgo(0), 100, { format: 'audiobook', sleepSeconds: 900 }),
    session(daysAgo(0) + 1000, 200),
    session(daysAgo(30), 40, { sleepSeconds: 10 }),
    session(daysAgo(3), 0),
    session(daysAgo(4), NaN),
  ]
  const { summary, secondsByFormat, days, entries, last30Days } = deriveBookSessionHistory(sessions, now)
  expect(summary).toEqual({
    sessionCount: 4,
    totalSeconds: 400,
    dayCount: 3,
    longestSessionSeconds: 200,
    firstStartedAt: daysAgo(30),
    lastEndedAt: daysAgo(0) + 201_000,
  })
  expect(secondsByFormat).toEqual({ ebook: 300, audiobook: 100 })
  expect(entries.map(({ seconds, underSleepTimer }) => [seconds, underSleepTimer])).toEqual([
    [200, false],
    [100, true],
    [60, false],
    [40, true],
  ])
  expect(days.map(({ seconds, sessionCount }) => [seconds, sessionCount])).toEqual([
    [300, 2],
    [60, 1],
    [40, 1],
  ])
  expect(last30Days).toHaveLength(30)
  expect([last30Days[0], last30Days[29]]).toEqual([
    { dayStartMs: midnightOf(daysAgo(29)), seconds: 60 },
    { dayStartMs: midnightOf(now), seconds: 300 },
  ])
})

test('a history without sessions is empty', () => {
  const { summary, last30Days } = deriveBookSessionHistory([], now)
  expect(summary).toMatchObject({
    sessionCount: 0,
    firstStartedAt: null,
    lastEndedAt: null,
  })
  expect(last30Days.every(({ seconds }) => seconds === 0)).toBe(true)
})

test('a series counts every copy of its books, in its own order', () => {
  const entries = new Map([
    ['one', 'one'],
    ['copy of one', 'one'],
    ['two', 'two'],
    ['extra', 'extra'],
  ])
  const sessions = [
    session(1000, 10, { bookUuid: 'two' }),
    session(2000, 20, { bookUuid: 'one' }),
    session(3000, 30, { bookUuid: 'copy of one' }),
    session(4000, 40, { bookUuid: 'extra' }),
    session(5000, 50, { bookUuid: 'of no series' }),
  ]
  expect(deriveSeriesHistory(sessions, entries, ['one', 'two'], now)).toMatchObject({
    summary: { totalSeconds: 100 },
    books: [
      { entryUuid: 'one', seconds: 50, sessionCount: 2 },
      { entryUuid: 'two', seconds: 10 },
      { entryUuid: 'extra', seconds: 40 },
    ],
  })
})

test('labels', () => {
  expect([59.4, 59.5, 3600, 5430, -3].map(formatSessionDuration)).toEqual([
    '59 sec',
    '1 min',
    '1 hr 0 min',
    '1 hr 30 min',
    '0 sec',
  ])
  expect([2.5, 1 / 3, 3, 0, null, NaN].map(bookOrdinalLabel)).toEqual([
    'Book 2.5',
    'Book 0.33',
    'Book 3',
    'Book 0',
    null,
    null,
  ])
  expect([0, 1, 2, 90].map((days) => dayLabel(midnightOf(now, days), now))).toEqual([
    'Today',
    'Yesterday',
    expect.stringMatching(/29\D*$/),
    expect.stringMatching(/31.*2025/),
  ])
  expect(['ebook', 'audiobook', 'comic'].map(sessionFormatLabel)).toEqual(['Read', 'Audiobook', 'comic'])
})

test('after a journey to another time zone, times are named as there', () => {
  onTestFinished(() => void vi.unstubAllEnvs())
  const labelsIn = (zone: string) => {
    vi.stubEnv('TZ', zone)
    const day = new Date(2026, 5, 16)
    return [shortDateLabel(day.getTime()), formatClockTime(day.setHours(9))]
  }
  expect(labelsIn('Europe/Berlin')).toEqual(labelsIn('America/New_York'))
})
