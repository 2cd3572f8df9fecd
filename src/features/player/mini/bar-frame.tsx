import type { ComponentProps, ReactNode } from 'react'
import { ActivityIndicator, Pressable, View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { AudioPoster } from '#app/features/covers/audio-poster.tsx'
import { LoopingTextTicker } from '#app/features/player/text-ticker.tsx'
import {
  ICON_BUTTON_SLACK,
  MINI_PLAYER_MAX_FONT_MULTIPLIER,
  VODURO_BAR_INSET,
} from '#app/ui/layout/layout-constants.ts'
import { Text } from '#app/ui/text/text.tsx'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { GlassCardBar } from '#app/ui/theme/glass.tsx'
import { cn } from '#app/ui/theme/variants.ts'

const coverStyle = { width: 44, height: 44, borderRadius: 8, overflow: 'hidden' } as const

/** For the buttons beside Play: where the bar is too narrow for all, these would lie over the cover. */
export const BESIDE_PLAY = '@max-[17rem]:hidden'

type BarFrameProps = {
  book: EntryBook
  title: string
  subtitle: string
  subtitleLines?: number
  /** Of the button that the cover and the texts form. Without `onPress` it is disabled. */
  button: Pick<
    ComponentProps<typeof Pressable>,
    'onPress' | 'accessibilityLabel' | 'accessibilityHint' | 'accessibilityActions' | 'onAccessibilityAction'
  >
  controls?: ReactNode
  underText?: ReactNode
  seekBar?: ReactNode
}

/** The pill that every mode of the mini player fills. */
export function BarFrame({
  book,
  title,
  subtitle,
  subtitleLines = 1,
  button,
  controls,
  underText,
  seekBar,
}: BarFrameProps) {
  return (
    <GlassCardBar
      className={cn('@container w-full max-w-140 self-center shadow-lg', !!seekBar && 'rounded-[32px]')}
    >
      <View
        className="flex-row items-center py-2.5"
        style={{ paddingLeft: VODURO_BAR_INSET, paddingRight: VODURO_BAR_INSET - ICON_BUTTON_SLACK }}
      >
        <Pressable
          role="button"
          accessibilityLabel={`${title}, ${subtitle}`}
          disabled={!button.onPress}
          className="min-w-0 flex-1 flex-row items-center gap-3 rounded-lg pr-1 select-none active:opacity-70"
          {...button}
        >
          <View className="pointer-events-none" style={coverStyle}>
            <AudioPoster book={book} style={coverStyle} displayWidth={coverStyle.width} />
          </View>
          <View className="min-w-0 flex-1">
            <LoopingTextTicker
              text={title}
              restMs={2000}
              className="text-xs font-semibold"
              maxFontSizeMultiplier={MINI_PLAYER_MAX_FONT_MULTIPLIER}
            />
            <Text
              numberOfLines={subtitleLines}
              maxFontSizeMultiplier={MINI_PLAYER_MAX_FONT_MULTIPLIER}
              className="text-muted-foreground text-xs tabular-nums"
            >
              {subtitle}
            </Text>
            {underText}
          </View>
        </Pressable>
        {controls}
      </View>
      {!!seekBar && (
        <View className="-mt-3.5" style={{ paddingHorizontal: VODURO_BAR_INSET }}>
          {seekBar}
        </View>
      )}
    </GlassCardBar>
  )
}

export function BusyControl({ label }: { label: string }) {
  const { foreground } = useColorTheme()
  return (
    <View className="size-11 items-center justify-center">
      <ActivityIndicator accessibilityLabel={label} color={foreground} />
    </View>
  )
}
