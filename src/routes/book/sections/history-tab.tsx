import { partition } from 'es-toolkit/array'
import { sum, sumBy } from 'es-toolkit/math'
import { type ReactNode, useState } from 'react'
import { Pressable, View } from 'react-native'
import {
  SHORT_SESSION_SECONDS,
  dayLabel,
  formatSessionDuration,
  sessionFormatLabel,
  sessionTimeLabel,
} from '#app/features/history/labels.ts'
import type {
  BookSessionHistory,
  HistoryDay,
  SecondsByFormat,
} from '#app/features/history/session-history.ts'
import type { SpotRow } from '#app/features/positions/spot-rows.ts'
import { shortDateLabel } from '#app/features/statistics/labels.ts'
import { countOf } from '#app/lib/text/format.ts'
import { shortDate } from '#app/lib/time/days.ts'
import type { HistoryRow } from '#app/routes/book/details-data.ts'
import { daysToBars } from '#app/ui/charts/chart-scale.ts'
import { StatsBarChart, StatsChartCard } from '#app/ui/charts/charts.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { disclosureIcon, RowChevron } from '#app/ui/icons/platform-icons.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { EmptyNote } from './pieces.tsx'

type SourceLabels = Readonly<Record<string, string | undefined>>
export type HistoryProps = {
  /** Its midnight. */
  today: number
  sessionHistory: BookSessionHistory
  /** The source of each copy. Empty unless they come from different sources. */
  sessionSourceLabels: SourceLabels
  historyRows: readonly HistoryRow[]
  spots: readonly SpotRow[]
  onJumpToSpot: (spot: SpotRow) => void
  /** The reading account's section. */
  progressSync?: ReactNode
}

const FORMAT_COLORS = [
  { format: 'readaloud', color: 'bg-primary' },
  { format: 'audiobook', color: 'bg-primary/60' },
  { format: 'ebook', color: 'bg-muted-foreground/70' },
]
const formatsWithTime = (secondsByFormat: SecondsByFormat) =>
  FORMAT_COLORS.map((entry) => ({ ...entry, seconds: secondsByFormat[entry.format] ?? 0 })).filter(
    ({ seconds }) => seconds > 0,
  )

const PRESSABLE_ROW =
  'hover:bg-foreground/5 min-h-14 flex-row items-center gap-3 px-5 py-2.5 -outline-offset-2 active:opacity-70'

export function BookHistoryTab({
  today,
  sessionHistory,
  sessionSourceLabels,
  historyRows,
  spots,
  onJumpToSpot,
  progressSync,
}: HistoryProps) {
  const [openDay, setOpenDay] = useState<number | null>(null)
  const { days, last30Days, summary } = sessionHistory
  const hasSessions = summary.sessionCount > 0
  return (
    <>
      {spots.length > 0 && (
        <ListSection
          header="Where You Were"
          footer="Tap a spot to continue from there. Sync keeps the newest; the rest stay here."
        >
          {spots.map((spot) => (
            <SpotListRow key={spot.key} spot={spot} onPress={onJumpToSpot} />
          ))}
        </ListSection>
      )}
      {progressSync}
      {hasSessions && <TimeWithBook {...sessionHistory} />}
      <ListSection
        header="By day"
        footer={
          hasSessions
            ? 'Tap a day for its sessions. Stretches under two minutes are folded into one line.'
            : undefined
        }
      >
        {days.map((day) => (
          <DayRow
            key={day.dayStartMs}
            day={day}
            today={today}
            open={openDay === day.dayStartMs}
            onToggle={() => setOpenDay(openDay === day.dayStartMs ? null : day.dayStartMs)}
            sourceLabels={sessionSourceLabels}
          />
        ))}
        {!hasSessions && (
          <EmptyNote>Days appear here once you have read or listened for a minute or more.</EmptyNote>
        )}
      </ListSection>
      {hasSessions && (
        <StatsChartCard
          header="Last 30 days"
          title="Time per day"
          summary={formatSessionDuration(sumBy(last30Days, (day) => day.seconds))}
        >
          <StatsBarChart data={daysToBars(last30Days, shortDateLabel)} />
        </StatsChartCard>
      )}
      <ListSection header="This copy" footer="Activity updates as you read, listen, and download">
        {historyRows.map(({ label, value }) => (
          <View key={label} className="min-h-11 flex-row items-center justify-between gap-4 px-5 py-2">
            <Text variant="muted" className="text-sm">
              {label}
            </Text>
            <Text className="shrink text-end text-sm font-semibold">{value}</Text>
          </View>
        ))}
      </ListSection>
    </>
  )
}

function SplitBar({ secondsByFormat, className }: { secondsByFormat: SecondsByFormat; className?: string }) {
  const total = sum(Object.values(secondsByFormat))
  if (total <= 0) return null
  return (
    <View aria-hidden className={cn('bg-muted/40 h-1.5 flex-row overflow-hidden rounded-full', className)}>
      {formatsWithTime(secondsByFormat).map(({ format, color, seconds }) => (
        <View key={format} className={color} style={{ width: `${(100 * seconds) / total}%` }} />
      ))}
    </View>
  )
}

const Fact = ({ value, label }: { value: string | number; label: string }) => (
  <View className="flex-1 items-center">
    <Text className="text-center text-sm font-semibold">{value}</Text>
    <Text variant="muted" className="text-center text-xs">
      {label}
    </Text>
  </View>
)

const TimeWithBook = ({ summary, secondsByFormat }: BookSessionHistory) => (
  <ListSection header="Time with this book">
    <View className="gap-3 px-5 py-4">
      <View>
        <Text className="text-[1.75rem] leading-[1.2] font-semibold">
          {formatSessionDuration(summary.totalSeconds)}
        </Text>
        <Text variant="muted" className="text-xs">
          Reading and listening, every source and format
        </Text>
      </View>
      <SplitBar secondsByFormat={secondsByFormat} className="h-2" />
      <View className="flex-row flex-wrap gap-x-4 gap-y-1">
        {formatsWithTime(secondsByFormat).map(({ format, color, seconds }) => (
          <View key={format} className="flex-row items-center gap-1.5">
            <View className={cn('size-2 rounded-xs', color)} />
            <Text
              variant="muted"
              className="text-xs"
            >{`${sessionFormatLabel(format)} ${formatSessionDuration(seconds)}`}</Text>
          </View>
        ))}
      </View>
      <View className="border-foreground/12 flex-row border-t pt-3">
        <Fact value={summary.sessionCount} label={summary.sessionCount === 1 ? 'session' : 'sessions'} />
        <Fact value={summary.dayCount} label={summary.dayCount === 1 ? 'day' : 'days'} />
        <Fact value={formatSessionDuration(summary.longestSessionSeconds)} label="longest" />
        <Fact
          value={summary.firstStartedAt === null ? '' : shortDate(summary.firstStartedAt)}
          label="first opened"
        />
      </View>
    </View>
  </ListSection>
)

function DayRow({
  day,
  today,
  open,
  onToggle,
  sourceLabels,
}: {
  day: HistoryDay
  today: number
  open: boolean
  onToggle: () => void
  sourceLabels: SourceLabels
}) {
  const label = dayLabel(day.dayStartMs, today)
  const duration = formatSessionDuration(day.seconds)
  const details = [
    countOf(day.sessionCount, 'session'),
    ...formatsWithTime(day.secondsByFormat).map(({ format }) => sessionFormatLabel(format)),
  ]
  return (
    <View>
      <Pressable
        role="button"
        accessibilityLabel={`${label}, ${duration}`}
        aria-expanded={open}
        onPress={onToggle}
        className={PRESSABLE_ROW}
      >
        <View className="min-w-0 flex-1">
          <Text className="text-sm font-medium">{label}</Text>
          <Text variant="muted" className="text-xs">
            {details.join(' · ')}
          </Text>
        </View>
        <View className="w-26 items-end gap-1">
          <Text className="text-sm font-semibold tabular-nums">{duration}</Text>
          <SplitBar secondsByFormat={day.secondsByFormat} className="w-16" />
        </View>
        <Icon name={disclosureIcon(open)} size={14} className="text-muted-foreground" />
      </Pressable>
      {open && <DaySessions day={day} sourceLabels={sourceLabels} />}
    </View>
  )
}

function DaySessions({ day, sourceLabels }: { day: HistoryDay; sourceLabels: SourceLabels }) {
  const [long, short] = partition(day.entries, ({ seconds }) => seconds >= SHORT_SESSION_SECONDS)
  return (
    <View className="bg-foreground/5 gap-2 px-5 py-3">
      {long.map(({ uuid, bookUuid, startedAt, seconds, format, underSleepTimer }) => (
        <View key={uuid} className="flex-row items-baseline gap-2">
          <Text variant="muted" className="w-24 text-xs tabular-nums">
            {sessionTimeLabel(startedAt)}
          </Text>
          <Text className="text-primary flex-1 text-xs font-medium">
            {[sessionFormatLabel(format), sourceLabels[bookUuid ?? ''], underSleepTimer && 'Sleep timer']
              .filter(Boolean)
              .join(' · ')}
          </Text>
          <Text className="text-xs tabular-nums">{formatSessionDuration(seconds)}</Text>
        </View>
      ))}
      {short.length > 0 && (
        <View className="flex-row justify-between gap-2">
          <Text variant="muted" className="text-xs">
            {long.length
              ? `and ${short.length} shorter`
              : countOf(short.length, 'short stretch', 'short stretches')}
          </Text>
          <Text variant="muted" className="text-xs tabular-nums">
            {formatSessionDuration(sumBy(short, ({ seconds }) => seconds))}
          </Text>
        </View>
      )}
    </View>
  )
}

const SpotListRow = ({ spot, onPress }: { spot: SpotRow; onPress: (spot: SpotRow) => void }) => (
  <Pressable
    role="button"
    accessibilityLabel={`${spot.title}, ${spot.subtitle}`}
    accessibilityHint="Opens the book at this spot"
    onPress={() => onPress(spot)}
    className={PRESSABLE_ROW}
  >
    <View className="min-w-0 flex-1">
      <Text numberOfLines={1} className="text-sm font-medium">
        {spot.title}
      </Text>
      <Text variant="muted" numberOfLines={1} className="text-xs">
        {spot.subtitle}
      </Text>
    </View>
    {spot.percent !== null && (
      <Text variant="muted" className="text-sm tabular-nums">{`${spot.percent}%`}</Text>
    )}
    <RowChevron size={14} />
  </Pressable>
)
