import type { ReadingSessionRow } from '#app/database/shelves/reading-sessions.ts'
import { countsTime, secondsAsleep } from '#app/features/history/session-time.ts'
import { daysUntil, midnightOf } from '#app/lib/time/days.ts'
import { most, secondsBy, secondsOf, total } from './totals.ts'

/* Computes when and how much the user reads. A session counts completely for the day and the hour in which it began. */

type Session = Pick<ReadingSessionRow, 'startedAt' | 'seconds' | 'sleepSeconds'>

/** `dayStartMs` is midnight in the user's time zone. */
export type DaySeconds = { dayStartMs: number; seconds: number }
/** Durations in seconds. */
export type SessionStats = {
  totalSeconds7d: number
  totalSeconds30d: number
  currentStreakDays: number
  longestStreakDays: number
  activeDaysLast30: number
  /** 0 is Sunday. */
  peakWeekday: number | null
  peakHour: number | null
  avgSessionSeconds: number
  /** The fraction of all reading time, 0 to 1. */
  nightOwlShare: number
  trackedSinceEpochMs: number | null
  sleepTimerSeconds: number
  sleepTimerShare: number
  /** Over the last 30 days. */
  dailyAverageSeconds: number
  activeDayAverageSeconds: number
  weeklyAverageSeconds: number
  bestDay: DaySeconds | null
  /** Oldest first, up to today, including days without a session. */
  last14Days: DaySeconds[]
  hourTotals: number[]
  /** Weeks from Sunday to Saturday. The last one includes the coming days of this week. */
  contributionWeeks: DaySeconds[][]
}

const dayMs = 24 * 3_600_000
const weekMs = 7 * dayMs
/** With less time than this, a day doesn't count as a reading day. */
const activeSeconds = 60
const nightHours = [22, 23, 0, 1, 2, 3]
const weekday = (time: number) => new Date(time).getDay()
const totalsOf = (count: number, totals: ReadonlyMap<number, number>) =>
  Array.from({ length: count }, (_, at) => totals.get(at) ?? 0)
const peakOf = (totals: readonly number[]) => most(totals.keys(), (at) => totals[at]!)

/** Counts back from today, or from yesterday if the user hasn't read today yet. */
function currentStreak(activeDays: ReadonlySet<number>, now: number): number {
  const streakUntil = (daysBefore: number) => {
    let days = 0
    while (activeDays.has(midnightOf(now, daysBefore + days))) days++
    return days
  }
  return streakUntil(0) || streakUntil(1)
}
/** `activeDays` must be sorted, oldest first. */
function longestStreak(activeDays: readonly number[]): number {
  let [longest, streak] = [0, 0]
  for (const [at, day] of activeDays.entries()) {
    streak = activeDays[at - 1] === midnightOf(day, 1) ? streak + 1 : 1
    longest = Math.max(longest, streak)
  }
  return longest
}

/** Returns the days of 18 whole weeks and of the current one. On a Saturday, the current one is complete. */
function contributionWeeks(now: number): number[][] {
  const sinceSunday = weekday(now)
  const count = sinceSunday === 6 ? 18 : 19
  return Array.from({ length: count }, (_, week) =>
    Array.from({ length: 7 }, (__, day) => midnightOf(now, sinceSunday + 7 * (count - 1 - week) - day)),
  )
}

export function deriveSessionStats(sessions: readonly Session[], now: number = Date.now()): SessionStats {
  const counted = sessions.filter(countsTime)
  const totalSeconds = secondsOf(counted)
  const since = (ms: number) => secondsOf(counted.filter(({ startedAt }) => Math.abs(now - startedAt) <= ms))
  const firstStart = counted.reduce((first, { startedAt }) => Math.min(first, startedAt), Infinity)
  const shareOf = (seconds: number) => totalSeconds && seconds / totalSeconds

  const byDay = secondsBy(counted, ({ startedAt }) => midnightOf(startedAt))
  const dayOf = (dayStartMs: number): DaySeconds => ({ dayStartMs, seconds: byDay.get(dayStartMs) ?? 0 })
  const daysSoFar = [...byDay.keys()].filter((day) => day <= now).toSorted((a, b) => a - b)
  const activeDays = daysSoFar.filter((day) => byDay.get(day)! >= activeSeconds)

  const last30Days = daysUntil(now, 30).map(dayOf)
  const last30Seconds = secondsOf(last30Days)
  const activeDaysLast30 = last30Days.filter(({ seconds }) => seconds >= activeSeconds).length

  const hourTotals = totalsOf(
    24,
    secondsBy(counted, ({ startedAt }) => new Date(startedAt).getHours()),
  )
  const weekdayTotals = totalsOf(
    7,
    secondsBy([...byDay.keys()].map(dayOf), ({ dayStartMs }) => weekday(dayStartMs)),
  )
  const sleepTimerSeconds = total(counted.map(secondsAsleep))

  return {
    totalSeconds7d: since(weekMs),
    totalSeconds30d: since(30 * dayMs),
    currentStreakDays: currentStreak(new Set(activeDays), now),
    longestStreakDays: longestStreak(activeDays),
    activeDaysLast30,
    peakWeekday: peakOf(weekdayTotals),
    peakHour: peakOf(hourTotals),
    avgSessionSeconds: counted.length && totalSeconds / counted.length,
    nightOwlShare: shareOf(total(nightHours.map((at) => hourTotals[at]!))),
    trackedSinceEpochMs: counted.length ? firstStart : null,
    sleepTimerSeconds,
    sleepTimerShare: shareOf(sleepTimerSeconds),
    dailyAverageSeconds: last30Seconds / 30,
    activeDayAverageSeconds: activeDaysLast30 && last30Seconds / activeDaysLast30,
    weeklyAverageSeconds: counted.length && totalSeconds / Math.max(1, (now - firstStart) / weekMs),
    bestDay: most(daysSoFar.map(dayOf), ({ seconds }) => seconds),
    last14Days: last30Days.slice(-14),
    hourTotals,
    contributionWeeks: contributionWeeks(now).map((week) => week.map(dayOf)),
  }
}
