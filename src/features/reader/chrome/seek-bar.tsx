import type { ReactNode } from 'react'
import { View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { useSeekBarModel } from '#app/features/player/seek-bar-model.ts'
import { VODURO_BAR_INSET } from '#app/ui/layout/layout-constants.ts'
import { ProgressBar } from '#app/ui/messages/progress-bar.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { GlassCardBar } from '#app/ui/theme/glass.tsx'

export function VoduroSeekBar({
  book,
  scope,
  totalProgression,
  fallback,
}: {
  book: EntryBook
  scope: 'book' | 'chapter'
  totalProgression: number | null
  /** Shown while the book has no page list to slide over. */
  fallback?: ReactNode
}) {
  const model = useSeekBarModel({
    book,
    format: 'ebook',
    scope,
    totalProgression: totalProgression ?? undefined,
  })
  const { bottom } = useSafeAreaInsets()
  if (model.kind !== 'ebook') return fallback
  return (
    <View
      className="pointer-events-none absolute inset-x-3 items-center"
      style={{ bottom: Math.max(bottom, 8) }}
    >
      <GlassCardBar
        className="pointer-events-auto w-full max-w-160 pt-2.5"
        style={{ paddingHorizontal: VODURO_BAR_INSET }}
      >
        <View className="flex-row items-baseline gap-2">
          <Text numberOfLines={1} className="shrink text-xs font-semibold">
            {model.chapterTitle ?? book.title}
          </Text>
          <Text
            variant="muted"
            className="shrink-0 text-xs tabular-nums"
          >{`${model.startLabel} ${model.endLabel}`}</Text>
          <View className="flex-1" />
          <Text variant="muted" className="shrink-0 text-xs tabular-nums">
            {model.percentLabel}
          </Text>
        </View>
        <ProgressBar variant="ios" className="-mt-3" {...model.sliderProps} />
      </GlassCardBar>
    </View>
  )
}
