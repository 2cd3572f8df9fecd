import { skipToken } from '@reduxjs/toolkit/query'
import { useWindowDimensions, View } from 'react-native'
import Animated, { interpolate, useAnimatedStyle } from 'react-native-reanimated'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { useGetBookQuery } from '#app/features/library/book-endpoints.ts'
import { MINI_BAR_HEIGHT } from '#app/features/navigation/overlay-insets.ts'
import { isFennowMode } from '#app/features/playback/listening-modes.ts'
import { getSkipBackwardSeconds, getSkipForwardSeconds } from '#app/features/playback/selectors.ts'
import type { AudioFormat } from '#app/features/playback/track-records.ts'
import { dismissOpacity, expandProgress, useExpandState } from '#app/features/player/expand-store.ts'
import { PlayPause } from '#app/features/player/play-pause.tsx'
import { SkipIcon } from '#app/features/player/skip-button.tsx'
import { SquareCover } from '#app/features/player/square-cover.tsx'
import { useAppSelector } from '#app/store/hooks.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { unreachable } from '#app/ui/accessibility/accessibility.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { centredColumnGutter, PLAYER_COLUMN_MAX_WIDTH } from '#app/ui/layout/layout-metrics.ts'
import { Text } from '#app/ui/text/text.tsx'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { cn } from '#app/ui/theme/variants.ts'
import { MiniPlayerContent } from './mini-player-content.tsx'

const miniSideInset = 12
const miniRadius = 36

const Shape = ({ className }: { className: string }) => (
  <View className={cn('bg-muted rounded-full', className)} />
)

/** The full player in outline: cover, title and transport are real, the rest is shapes. */
function PlayerOutline({ book }: { book: EntryBook }) {
  const back = useAppSelector(getSkipBackwardSeconds)
  const forward = useAppSelector(getSkipForwardSeconds)
  const chapterLook = cn('m-2.5', isFennowMode(useGetGlobalPreferencesQuery().data) && 'opacity-50')
  return (
    <>
      <View className="h-5 items-center justify-center">
        <Shape className="h-[5px] w-9" />
      </View>
      <View className="h-12 flex-row items-center justify-between">
        <Shape className="size-11" />
        <Shape className="h-9 w-24" />
        <Shape className="h-9 w-14" />
      </View>
      <SquareCover book={book} />
      <View className="h-11 flex-row items-center justify-between gap-3">
        <Text numberOfLines={1} className="font-display flex-1 text-xl">
          {book.title}
        </Text>
        <Shape className="size-9" />
      </View>
      <Text numberOfLines={1} className="text-muted-foreground text-sm font-semibold">
        {book.authors[0]?.name}
      </Text>
      <Shape className="mt-3 h-3 w-3/5" />
      <Shape className="mt-6 h-1 w-full" />
      <View className="mt-4 flex-row justify-between">
        <Shape className="h-2.5 w-12" />
        <Shape className="h-2.5 w-24" />
        <Shape className="h-2.5 w-12" />
      </View>
      <View className="my-5 flex-row items-center justify-between">
        <Icon name="backward.fill" size={28} className={chapterLook} />
        <SkipIcon direction="backward" seconds={back} size={40} />
        <PlayPause size={64} buttonClassName="size-21 rounded-full" />
        <SkipIcon direction="forward" seconds={forward} size={40} />
        <Icon name="forward.fill" size={28} className={chapterLook} />
      </View>
      <Shape className="h-14 w-full" />
    </>
  )
}

function ExpandingCard({
  book,
  format,
  miniBottom,
}: {
  book: EntryBook
  format: AudioFormat
  miniBottom: number
}) {
  const { width, height } = useWindowDimensions()
  const insets = useSafeAreaInsets()
  const { background } = useColorTheme()
  const miniTop = height - miniBottom - MINI_BAR_HEIGHT
  const gutter = centredColumnGutter(width - insets.left - insets.right, PLAYER_COLUMN_MAX_WIDTH)
  // On a wide window the bar is a centred column, and the card starts from there
  const miniSide = miniSideInset + centredColumnGutter(width - 2 * miniSideInset, PLAYER_COLUMN_MAX_WIDTH)

  const card = useAnimatedStyle(() => {
    const left = 1 - expandProgress.get()
    return {
      top: miniTop * left,
      bottom: miniBottom * left,
      left: miniSide * left,
      right: miniSide * left,
      borderRadius: miniRadius * left,
      opacity: dismissOpacity.get(),
    }
  })
  const outline = useAnimatedStyle(() => ({
    opacity: interpolate(expandProgress.get(), [0.05, 0.4], [0, 1], 'clamp'),
  }))
  const bar = useAnimatedStyle(() => ({
    opacity: interpolate(expandProgress.get(), [0, 0.4], [1, 0], 'clamp'),
  }))
  const outlineBox = {
    height,
    width: width - insets.left - insets.right - 2 * gutter,
    alignSelf: 'center',
    paddingHorizontal: 20,
    paddingTop: Math.max(insets.top, 12),
    paddingBottom: insets.bottom + 20,
  } as const
  return (
    <Animated.View
      {...unreachable(true)}
      style={[
        {
          position: 'absolute',
          zIndex: 95,
          overflow: 'hidden',
          pointerEvents: 'none',
          backgroundColor: background,
          boxShadow: '0 0 32px rgba(0, 0, 0, 0.35)',
        },
        card,
      ]}
    >
      <Animated.View style={[outlineBox, outline]}>
        <PlayerOutline book={book} />
      </Animated.View>
      <Animated.View style={[{ position: 'absolute', left: 0, right: 0, bottom: 0 }, bar]}>
        <MiniPlayerContent book={book} format={format} />
      </Animated.View>
    </Animated.View>
  )
}

/** Covers the moment that the media screen takes to mount: a card that grows out of the mini player. */
export function ExpandingPlayerView() {
  const { active, bookUuid, format, miniBottom } = useExpandState()
  const { currentData: book } = useGetBookQuery(bookUuid ? { uuid: bookUuid } : skipToken)
  return active && book && format ? (
    <ExpandingCard book={book} format={format} miniBottom={miniBottom} />
  ) : null
}
