import type { LibraryCatalogStats } from '#app/database/entries/counts.ts'
import { formatTimeHuman } from '#app/features/playback/time-labels.ts'
import { hourLabel, weekdayName } from '#app/features/statistics/labels.ts'
import type { LibraryStats } from '#app/features/statistics/library-stats.ts'
import type { SessionAttribution } from '#app/features/statistics/session-attribution.ts'
import type { SessionStats } from '#app/features/statistics/session-stats.ts'
import type { WidgetStats } from '#app/features/widgets/widget-stats.ts'
import { countOf } from '#app/lib/text/format.ts'
import { shortDate } from '#app/lib/time/days.ts'

export type StatItem = { label: string; value: string }

/** Returns rows in the given order, without those that have no value. */
const rows = (values: Record<string, string | false | null | undefined>): StatItem[] =>
  Object.entries(values).flatMap(([label, value]) => (value ? { label, value } : []))
const timeAbove = (least: number, seconds = 0) => seconds > least && formatTimeHuman(seconds)
const percent = (share: number) => `${Math.round(share * 100)}%`
const withTime = (name: string, seconds: number) => `${name} · ${formatTimeHuman(seconds)}`

export const libraryItems = (counts: LibraryCatalogStats, library?: LibraryStats): StatItem[] =>
  rows({
    Books: `${counts.books}`,
    Authors: `${counts.authors}`,
    'In progress': `${counts.inProgressCandidates.length}`,
    Audiobooks: `${counts.audiobooks}`,
    Ebooks: `${counts.ebooks}`,
    Readalouds: `${counts.readalouds}`,
    Finished: !!library?.booksFinished && `${library.booksFinished}`,
    'Length of entire library': timeAbove(0, library?.libraryAudioSeconds),
  })

export const activityItems = (time?: SessionAttribution): StatItem[] =>
  rows({
    'Time listened': timeAbove(60, time?.listeningSeconds),
    'Time reading': timeAbove(60, time?.readingSeconds),
    'Saved by listening fast': timeAbove(60, time?.timeSavedSeconds),
    'Books picked up': !!time?.booksTracked && `${time.booksTracked}`,
  })

export const goalItems = ({ goalMinutes, todayMinutes, weekDaysMet }: WidgetStats): StatItem[] =>
  goalMinutes
    ? rows({
        "Today's goal": `${todayMinutes >= goalMinutes ? 'Done, ' : ''}${todayMinutes} of ${goalMinutes} min`,
        'Goal met this week': `${weekDaysMet.filter(Boolean).length} of 7 days`,
      })
    : []

export function habitItems(stats: SessionStats): StatItem[] {
  const { currentStreakDays: streak, bestDay, peakWeekday, peakHour, sleepTimerSeconds } = stats
  return rows({
    'This week': timeAbove(0, stats.totalSeconds7d),
    'Last 30 days': timeAbove(0, stats.totalSeconds30d),
    'Current streak': streak > 0 && countOf(streak, 'day'),
    'Longest streak': stats.longestStreakDays > 1 && `${stats.longestStreakDays} days`,
    'Active days': stats.activeDaysLast30 > 0 && `${stats.activeDaysLast30} of 30`,
    'Per day': timeAbove(60, stats.dailyAverageSeconds),
    'Per day you read': timeAbove(60, stats.activeDayAverageSeconds),
    'Per week': timeAbove(60, stats.weeklyAverageSeconds),
    'Average session': timeAbove(60, stats.avgSessionSeconds),
    'Best day': bestDay && bestDay.seconds > 60 && withTime(shortDate(bestDay.dayStartMs), bestDay.seconds),
    'Peak day': peakWeekday !== null && weekdayName(peakWeekday),
    'Peak hour': peakHour !== null && hourLabel(peakHour),
    'After 10 PM': stats.nightOwlShare >= 0.05 && percent(stats.nightOwlShare),
    'Listened under a sleep timer':
      sleepTimerSeconds > 60 && `${formatTimeHuman(sleepTimerSeconds)} · ${percent(stats.sleepTimerShare)}`,
  })
}

export function recordItems(time?: SessionAttribution, library?: LibraryStats): StatItem[] {
  const ranked = (top?: SessionAttribution['topBook']) => top && withTime(top.name, top.seconds)
  const longest = library?.longestFinished
  const series = library?.seriesProgress
  return rows({
    'Top author': ranked(time?.topAuthor),
    'Top narrator': ranked(time?.topNarrator),
    'Top book': ranked(time?.topBook),
    'Longest book finished': longest && withTime(longest.title, longest.seconds),
    'Furthest series': series && `${series.name} · ${series.finished} of ${series.total} owned`,
    Highlights: !!library?.highlightCount && library.highlightCount.toLocaleString(),
    Bookmarks: !!library?.bookmarkCount && library.bookmarkCount.toLocaleString(),
  })
}
