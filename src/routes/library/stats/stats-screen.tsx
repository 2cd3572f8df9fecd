import { useFocusEffect } from 'expo-router'
import { useCallback, useMemo, useState } from 'react'
import { View } from 'react-native'
import {
  useGetLibraryCatalogStatsQuery,
  useGetLibraryStatsSourceQuery,
  useListReadingSessionsQuery,
} from '#app/features/library/index-endpoints.ts'
import { formatTimeHuman } from '#app/features/playback/time-labels.ts'
import { CatalogHeaderLabel } from '#app/features/shelves/grids/catalog-list.tsx'
import { hourLabel, shortDateLabel } from '#app/features/statistics/labels.ts'
import { deriveLibraryStats } from '#app/features/statistics/library-stats.ts'
import { attributeSessions } from '#app/features/statistics/session-attribution.ts'
import { deriveSessionStats, type SessionStats } from '#app/features/statistics/session-stats.ts'
import { buildWidgetStats } from '#app/features/widgets/widget-stats.ts'
import { midnightOf, shortDate } from '#app/lib/time/days.ts'
import { BrowseScreen } from '#app/routes/library/browse-screen.tsx'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { daysToBars } from '#app/ui/charts/chart-scale.ts'
import { StatsBarChart, StatsChartCard } from '#app/ui/charts/charts.tsx'
import { useToday } from '#app/ui/hooks/today.ts'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { StatsContributionGrid } from './contribution-grid.tsx'
import {
  activityItems,
  goalItems,
  habitItems,
  libraryItems,
  recordItems,
  type StatItem,
} from './stats-items.ts'

const CatalogStatsSection = ({ items, ...texts }: { items: StatItem[]; header: string; footer: string }) =>
  items.length > 0 && (
    <ListSection {...texts}>
      {items.map(({ label, value }) => (
        <View key={label} className="min-h-12 flex-row items-center justify-between gap-4 px-5 py-2">
          <Text variant="muted" className="max-w-3/5 text-sm">
            {label}
          </Text>
          <Text numberOfLines={3} className="web:rtl:text-left flex-1 text-right font-semibold">
            {value}
          </Text>
        </View>
      ))}
    </ListSection>
  )

const TimeCharts = ({ stats }: { stats: SessionStats }) => (
  <>
    {stats.totalSeconds30d > 0 && (
      <StatsChartCard
        header="Last 14 days"
        title="Time per day"
        summary={`${formatTimeHuman(stats.dailyAverageSeconds)} a day`}
      >
        <StatsBarChart data={daysToBars(stats.last14Days, shortDateLabel)} />
      </StatsChartCard>
    )}
    {stats.peakHour !== null && (
      <StatsChartCard
        header="When you read"
        title="By hour of day"
        summary={`Peak ${hourLabel(stats.peakHour)}`}
      >
        <StatsBarChart
          labelEvery={6}
          data={stats.hourTotals.map((seconds, hour) => ({ seconds, label: hourLabel(hour) }))}
        />
      </StatsChartCard>
    )}
  </>
)

/** These queries have no cache tag, so they run again each time the screen comes into view, and each day. */
function useStats() {
  const today = useToday()
  const [shownAt, setShownAt] = useState(0)
  const options = { skip: !shownAt, refetchOnMountOrArgChange: true }
  const { data: source, refetch: readSource } = useGetLibraryStatsSourceQuery(undefined, options)
  const { data: sessions, refetch: readSessions } = useListReadingSessionsQuery({ sinceEpochMs: 0 }, options)
  const {
    data: counts,
    refetch: readCounts,
    isUninitialized,
  } = useGetLibraryCatalogStatsQuery(undefined, options)
  const goal = useGetGlobalPreferencesQuery().data?.readingGoalMinutes ?? null
  useFocusEffect(
    useCallback(() => {
      setShownAt(Math.max(today, Date.now()))
      if (!isUninitialized) for (const read of [readSource, readSessions, readCounts]) void read()
    }, [isUninitialized, readSource, readSessions, readCounts, today]),
  )
  return useMemo(() => {
    const library = source && deriveLibraryStats(source)
    if (!sessions?.length) return { counts, library, habits: [], today: 0 }
    const stats = deriveSessionStats(sessions, shownAt)
    const habits = [...goalItems(buildWidgetStats(sessions, goal, shownAt)), ...habitItems(stats)]
    const time = source && attributeSessions(sessions, source.books)
    return { counts, library, stats, habits, time, today: midnightOf(shownAt) }
  }, [source, sessions, counts, goal, shownAt])
}

export function StatsScreen() {
  const { counts, library, stats, habits, time, today } = useStats()
  const measured = stats?.trackedSinceEpochMs
    ? // In some languages, the month ends with a full stop
      `Measured on this device since ${shortDate(stats.trackedSinceEpochMs)}.`.replace(/\.+$/, '.')
    : 'Measured from real reading and listening sessions on this device.'
  return (
    <SettingsScreen>
      <CatalogHeaderLabel>Library stats</CatalogHeaderLabel>
      <CatalogStatsSection
        header="Library"
        footer="Counts of what is in your library right now."
        items={counts ? libraryItems(counts, library) : []}
      />
      <CatalogStatsSection header="Activity" footer={measured} items={activityItems(time)} />
      {!!stats?.activeDaysLast30 && (
        <StatsChartCard
          header="Reading days"
          title={`${stats.activeDaysLast30} of the last 30`}
          footer={measured}
        >
          <StatsContributionGrid
            className="text-primary"
            mutedClassName="text-muted-foreground"
            weeks={stats.contributionWeeks}
            todayStartMs={today}
          />
        </StatsChartCard>
      )}
      <CatalogStatsSection header="Habits" footer={measured} items={habits} />
      {stats && <TimeCharts stats={stats} />}
      <CatalogStatsSection
        header="Records"
        footer="Top author, narrator and book are ranked by time spent reading and listening on this device."
        items={recordItems(time, library)}
      />
    </SettingsScreen>
  )
}

export const BrowseStats = () => (
  <BrowseScreen title="Stats">
    <StatsScreen />
  </BrowseScreen>
)
