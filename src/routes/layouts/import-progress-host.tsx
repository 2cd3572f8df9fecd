import { useSyncExternalStore } from 'react'
import { ActivityIndicator, View } from 'react-native'
import { useBatchProgress } from '#app/features/import/import-batch.ts'
import {
  getImportProgress,
  subscribeImportProgress,
  type ImportStage,
} from '#app/features/import/import-progress.ts'
import { useOverlayInsets } from '#app/features/navigation/overlay-insets.ts'
import { Text } from '#app/ui/text/text.tsx'
import { GlassCard } from '#app/ui/theme/glass.tsx'

const labels: Record<ImportStage, string> = {
  copy: 'Importing',
  extract: 'Importing',
  parse: 'Reading the book',
  db: 'Adding to your library',
}

/** Shows the progress of an import: the number of imported books, or for a single book its percentage. */
export function ImportProgressHost() {
  const single = useSyncExternalStore(subscribeImportProgress, getImportProgress)
  const batch = useBatchProgress()
  const insets = useOverlayInsets()
  const shown =
    batch && batch.total > 1
      ? { text: `Importing… ${batch.done} of ${batch.total}`, now: batch.done, max: batch.total }
      : single?.showPill
        ? { text: `${labels[single.stage]}… ${single.percent}%`, now: single.percent, max: 100 }
        : batch && { text: 'Importing…', now: 0, max: 1 }
  if (!shown) return null
  const { text, now, max } = shown
  return (
    <View pointerEvents="none" className="absolute z-100 items-center" style={insets}>
      <GlassCard
        tone="raised"
        className="max-w-105 flex-row items-center gap-3 rounded-full px-5 py-3"
        style={{ borderRadius: 9999 }}
      >
        <ActivityIndicator aria-hidden size="small" />
        <Text
          numberOfLines={1}
          accessibilityRole="progressbar"
          accessibilityLiveRegion="polite"
          accessibilityValue={{ min: 0, max, now }}
          className="shrink text-sm"
        >
          {text}
        </Text>
      </GlassCard>
    </View>
  )
}
