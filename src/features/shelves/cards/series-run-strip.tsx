import { View } from 'react-native'
import type { SeriesRun, SeriesRunEntry } from '#app/features/history/series-run.ts'

const MOST_SEGMENTS = 24

const fillOf = ({ state, progress }: SeriesRunEntry) =>
  ({ finished: 1, reading: Math.max(0.08, progress), unread: 0 })[state]

/** One segment for each book, or a single bar for a long series. */
export function SeriesRunStrip({ run }: { run: SeriesRun }) {
  if (!run.total) return null
  const segments =
    run.total > MOST_SEGMENTS
      ? [{ key: 'all', fill: run.progress }]
      : run.entries.map((entry) => ({ key: entry.uuid, fill: fillOf(entry) }))
  return (
    <View
      role="progressbar"
      accessibilityLabel={`${run.finishedCount} of ${run.total} finished`}
      className="flex-row gap-0.5"
    >
      {segments.map(({ key, fill }) => (
        <View key={key} className="bg-foreground/15 flex-1 overflow-hidden rounded-full">
          <View className="bg-primary h-1" style={{ width: `${fill * 100}%` }} />
        </View>
      ))}
    </View>
  )
}
