import { useSyncExternalStore } from 'react'
import { ActivityIndicator, View } from 'react-native'
import {
  getImportProgress,
  subscribeImportProgress,
  type ImportStage,
} from '#app/features/import/import-progress.ts'
import { GlassCard } from '#app/ui/glass.tsx'
import { Text } from '#app/ui/text.tsx'
import { useOverlayInsets } from '#app/features/navigation/overlay-insets.ts'

const labels: Record<ImportStage, string> = {
  copy: 'Importing',
  extract: 'Importing',
  parse: 'Reading the book',
  db: 'Adding to your library',
}

/** A pill that says how far an import is. */
export function ImportProgressHost() {
  const progress = useSyncExternalStore(subscribeImportProgress, getImportProgress)
  const insets = useOverlayInsets()
  if (!progress?.showPill) return null
  const { stage, percent } = progress
  return (
    <View pointerEvents="none" className="absolute z-100 items-center" style={insets}>
      <GlassCard
        tone="raised"
        className="max-w-105 flex-row items-center gap-3 rounded-full px-5 py-3"
        style={{ borderRadius: 9999 }}
      >
        <ActivityIndicator size="small" />
        <Text
          numberOfLines={1}
          accessibilityRole="progressbar"
          accessibilityLiveRegion="polite"
          accessibilityValue={{ min: 0, max: 100, now: percent }}
          className="shrink text-sm"
        >
          {`${labels[stage]}… ${percent}%`}
        </Text>
      </GlassCard>
    </View>
  )
}
