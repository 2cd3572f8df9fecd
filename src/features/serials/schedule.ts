import { maxBy, uniq } from 'es-toolkit/array'
import { range } from 'es-toolkit/math'
import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { formatClockTime } from '#app/lib/time/days.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'

export type CheckInterval = GlobalPreferences['serialsCheckInterval']
export type CheckMode = 'manual' | 'foreground' | 'background'
/** Both in UTC; Sunday is 0. */
export type ReleaseSchedule = { minuteOfDay: number; weekdays: number[] }

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const DAY_MS = 24 * HOUR_MS
const DAY_MINUTES = 1440
const SCHEDULE_WINDOW_MS = 56 * DAY_MS
const MIN_POSTS = 4
const TOLERANCE_MINUTES = 45
const ON_TIME_SHARE = 0.7
const CHECK_AFTER_PREDICTED_MS = 5 * MINUTE_MS
const SCHEDULED_FALLBACK_MS = 12 * HOUR_MS
const UNSCHEDULED_INTERVAL_MS = 3 * HOUR_MS
const FOREGROUND_MIN_GAP_MS = 15 * MINUTE_MS
export const MAX_CHECK_TIMES = 6

export const SERIALS_INTERVAL_LABELS: readonly { value: CheckInterval; label: string; ms?: number }[] = [
  { value: 'recommended', label: 'Recommended' },
  { value: '1h', label: 'About every hour', ms: HOUR_MS },
  { value: '3h', label: 'About every 3 hours', ms: 3 * HOUR_MS },
  { value: '6h', label: 'About every 6 hours', ms: 6 * HOUR_MS },
  { value: '1d', label: 'About once a day', ms: DAY_MS },
  { value: 'times', label: 'After times I choose' },
  { value: 'open', label: 'Only when I open the app' },
]
const intervalMs = (interval: CheckInterval) =>
  SERIALS_INTERVAL_LABELS.find(({ value }) => value === interval)?.ms ?? null

const minuteOf = (time: number) => Math.floor((time % DAY_MS) / MINUTE_MS)
const weekdayOf = (time: number) => new Date(time).getUTCDay()
function isNear(time: number, minute: number): boolean {
  const distance = Math.abs(minuteOf(time) - minute)
  return Math.min(distance, DAY_MINUTES - distance) <= TOLERANCE_MINUTES
}

export function detectSchedule(posts: readonly number[], now: number): ReleaseSchedule | null {
  const recent = posts.filter((time) => time > now - SCHEDULE_WINDOW_MS && time <= now)
  const postsNear = (minute: number) => recent.filter((time) => isNear(time, minute))
  const minuteOfDay = maxBy(uniq(recent.map(minuteOf)), (minute) => postsNear(minute).length)
  if (minuteOfDay === undefined || recent.length < MIN_POSTS) return null
  const onTime = postsNear(minuteOfDay)
  if (onTime.length / recent.length < ON_TIME_SHARE) return null
  const weeks = Math.max(1, Math.ceil((now - Math.min(...onTime)) / (7 * DAY_MS)))
  const days = onTime.map((time) => weekdayOf(time - minuteOfDay * MINUTE_MS))
  const weekdays = range(7).filter(
    (day) => days.filter((each) => each === day).length >= Math.max(1, weeks / 3),
  )
  return weekdays.length ? { minuteOfDay, weekdays } : null
}

function nextScheduledPost({ minuteOfDay, weekdays }: ReleaseSchedule, now: number): number {
  const midnight = now - (now % DAY_MS)
  const candidates = range(9).map((days) => midnight + days * DAY_MS + minuteOfDay * MINUTE_MS)
  return candidates.find((time) => time > now && weekdays.includes(weekdayOf(time))) ?? now + DAY_MS
}

function isRecommendedCheckDue(posts: readonly number[], checkedAt: number, now: number): boolean {
  const schedule = detectSchedule(posts, now)
  if (!schedule) return hasPassed(UNSCHEDULED_INTERVAL_MS, checkedAt, now)
  const expected = nextScheduledPost(schedule, checkedAt - CHECK_AFTER_PREDICTED_MS)
  return now >= expected + CHECK_AFTER_PREDICTED_MS || hasPassed(SCHEDULED_FALLBACK_MS, checkedAt, now)
}

/** Converts a check time, which is in minutes after local midnight. */
export const checkTimeAsDate = (minutes: number, now = Date.now()): Date =>
  new Date(new Date(now).setHours(Math.floor(minutes / 60), Math.round(minutes % 60), 0, 0))

function lastChosenTimeBefore(times: readonly number[], now: number): number | null {
  const yesterday = new Date(now).setDate(new Date(now).getDate() - 1)
  const moments = times.filter(Number.isFinite).map((minutes) => {
    const today = checkTimeAsDate(minutes, now).getTime()
    return today > now ? checkTimeAsDate(minutes, yesterday).getTime() : today
  })
  return moments.length ? Math.max(...moments) : null
}

export function isDue(
  checkedAt: number | null,
  interval: CheckInterval,
  mode: CheckMode,
  now: number,
  posts: readonly number[] = [],
  checkTimes: readonly number[] = [],
): boolean {
  if (mode === 'manual') return true
  if (mode === 'foreground') return hasPassed(FOREGROUND_MIN_GAP_MS, checkedAt, now)
  if (interval === 'open') return false
  if (interval === 'times') {
    const chosen = lastChosenTimeBefore(checkTimes, now)
    return chosen !== null && hasPassed(now - chosen, checkedAt, now)
  }
  if (checkedAt === null) return true
  if (interval === 'recommended') return isRecommendedCheckDue(posts, checkedAt, now)
  return hasPassed(intervalMs(interval) ?? Infinity, checkedAt, now)
}

const normalizeCheckTimes = (times: readonly number[]) =>
  uniq(times.map((time) => ((Math.round(time) % DAY_MINUTES) + DAY_MINUTES) % DAY_MINUTES)).toSorted(
    (a, b) => a - b,
  )

/** Adds a time in the middle of the longest period without a check. */
export function withAddedCheckTime(times: readonly number[]): number[] {
  const kept = times.filter(Number.isFinite)
  if (kept.length >= MAX_CHECK_TIMES) return kept
  const sorted = normalizeCheckTimes(kept)
  const gaps = sorted.map((end, index) => {
    const start = sorted.at(index - 1) ?? end
    return { start, length: end - start + (index ? 0 : DAY_MINUTES) }
  })
  const largest = maxBy(gaps, ({ length }) => length)
  if (!largest) return [480]
  const added = (largest.start + Math.floor(largest.length / 2 / 60) * 60) % DAY_MINUTES
  return sorted.includes(added) ? kept : [...kept, added]
}

const WEEKDAY_NAMES = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat']

/**
 * Describes the schedule in local time. It is converted for the current week, so that daylight saving time is
 * considered.
 */
export function describeSchedule({ minuteOfDay, weekdays }: ReleaseSchedule, now = Date.now()): string {
  const sunday = now - (now % DAY_MS) - weekdayOf(now) * DAY_MS
  const momentOf = (day: number) => sunday + day * DAY_MS + minuteOfDay * MINUTE_MS
  const days =
    weekdays.length === 7
      ? 'daily'
      : weekdays.map((day) => WEEKDAY_NAMES[new Date(momentOf(day)).getDay()]).join(', ')
  return `Usually ${days} around ${formatClockTime(momentOf(weekdays[0] ?? 0))}`
}
