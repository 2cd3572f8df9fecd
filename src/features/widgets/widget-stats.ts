import type { ReadingSessionRow } from '#app/database/shelves/reading-sessions.ts'
import { countsTime } from '#app/features/history/session-time.ts'
import { wholeMinutes } from '#app/features/playback/time-labels.ts'
import { deriveSessionStats } from '#app/features/statistics/session-stats.ts'
import { secondsBy } from '#app/features/statistics/totals.ts'
import { midnightOf } from '#app/lib/time/days.ts'

export type WidgetStats = {
  streakDays: number
  todayMinutes: number
  goalMinutes: number | null
  /** Whether the goal was met on each day of this week, from Monday on. */
  weekDaysMet: boolean[]
  minutes7d: number
}

/** Without a goal, any minute of reading counts as a met goal. */
export function buildWidgetStats(
  sessions: readonly Pick<ReadingSessionRow, 'startedAt' | 'seconds' | 'sleepSeconds'>[],
  goalMinutes: number | null,
  now: number = Date.now(),
): WidgetStats {
  const { currentStreakDays, totalSeconds7d } = deriveSessionStats(sessions, now)
  const byDay = secondsBy(sessions.filter(countsTime), ({ startedAt }) => midnightOf(startedAt))
  const secondsOn = (daysAgo: number) => byDay.get(midnightOf(now, daysAgo)) ?? 0
  const daysSinceMonday = (new Date(now).getDay() + 6) % 7
  return {
    streakDays: currentStreakDays,
    todayMinutes: wholeMinutes(secondsOn(0)),
    goalMinutes,
    weekDaysMet: Array.from(
      { length: 7 },
      (_, day) => secondsOn(daysSinceMonday - day) >= (goalMinutes || 1) * 60,
    ),
    minutes7d: wholeMinutes(totalSeconds7d),
  }
}
