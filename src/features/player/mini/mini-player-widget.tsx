import { skipToken } from '@reduxjs/toolkit/query'
import { useSegments } from 'expo-router'
import { useEffect, useEffectEvent, useRef } from 'react'
import { useWindowDimensions, View } from 'react-native'
import { GestureDetector, useCompetingGestures } from 'react-native-gesture-handler'
import Animated, {
  Easing,
  useAnimatedStyle,
  useReducedMotion,
  useSharedValue,
  withTiming,
} from 'react-native-reanimated'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { shallowEqual } from 'react-redux'
import { logger } from '#app/core/logging/logger.ts'
import { nativePlayer } from '#app/core/native/native-player.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { useGetBookQuery } from '#app/features/library/book-endpoints.ts'
import { selectTtsGeneration } from '#app/features/narration/slice.ts'
import {
  selectSpeak,
  speakPauseRequested,
  speakResumeRequested,
  speakStopRequested,
} from '#app/features/narration/speak/slice.ts'
import { openReadSession } from '#app/features/navigation/open-media.ts'
import { miniPlayerWidgetSwiped } from '#app/features/playback/playback-slice.ts'
import {
  getCurrentlyPlayingBookUuid,
  getCurrentTrack,
  getIsPlaying,
  getIsPlayingOrStarting,
} from '#app/features/playback/selectors.ts'
import { useExpandState } from '#app/features/player/expand-store.ts'
import { playPressed } from '#app/store/actions.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { useGetBookPreferencesQuery } from '#app/store/preference-endpoints.ts'
import type { RootState } from '#app/store/types.ts'
import { useDisplayFeatures } from '#app/ui/layout/display-features.ts'
import {
  sideInsetsClearOfBarColumn,
  STACK_NAVIGATOR_OFFSET,
  TAB_NAVIGATOR_OFFSET,
  VERTICAL_BAR_BOTTOM_OFFSET,
} from '#app/ui/layout/layout-constants.ts'
import { centredColumnGutter, PLAYER_COLUMN_MAX_WIDTH } from '#app/ui/layout/layout-metrics.ts'
import { projectDecel } from '#app/ui/theme/motion.ts'
import { chooseShown, miniPlayerVisibility, type ShownInMiniPlayer } from './floating-rules.ts'
import { useFocusAboveBar } from './focus-above-bar.ts'
import { MiniPlayerContent } from './mini-player-content.tsx'
import { setMiniPlayerHeight } from './mini-player-height.tsx'
import { useSwipeAway } from './swipe-away.ts'
import { useExpandGesture } from './use-expand-gesture.ts'

const tag = '[B74][MiniPlayerWidget]'
const sideMargin = 12
const risePoints = 12
const accessibilityActions = [
  { name: 'magicTap', label: 'Play or pause' },
  { name: 'escape', label: 'Dismiss player' },
]

const selectShown = (state: RootState): ShownInMiniPlayer =>
  chooseShown({
    speak: selectSpeak(state),
    track: getCurrentTrack(state),
    generation: selectTtsGeneration(state),
  })

function usePlacement(overTabs: boolean) {
  const insets = useSafeAreaInsets()
  const { width } = useWindowDimensions()
  const { verticalBarEdge } = useDisplayFeatures()
  const sides = sideInsetsClearOfBarColumn(insets, verticalBarEdge)
  const margin =
    sideMargin +
    centredColumnGutter(width - sides.left - sides.right - 2 * sideMargin, PLAYER_COLUMN_MAX_WIDTH)
  const navigatorOffset = overTabs ? TAB_NAVIGATOR_OFFSET : STACK_NAVIGATOR_OFFSET
  return {
    bottom: verticalBarEdge === 'none' ? insets.bottom + navigatorOffset : VERTICAL_BAR_BOTTOM_OFFSET,
    left: sides.left + margin,
    right: sides.right + margin,
  }
}

function FloatingBar({
  book,
  mode,
  format,
  overTabs,
}: Pick<ShownInMiniPlayer, 'mode' | 'format'> & { book: EntryBook; overTabs: boolean }) {
  const dispatch = useAppDispatch()
  const isPlaying = useAppSelector(getIsPlaying)
  const isPausable = useAppSelector(getIsPlayingOrStarting)
  const speakStatus = useAppSelector((state) => selectSpeak(state).status)
  const placement = usePlacement(overTabs)
  const { active: expanding } = useExpandState()
  const narrating = mode === 'narration'
  const dismissible = narrating
    ? speakStatus === 'paused' || speakStatus === 'error'
    : mode === 'audio' && !isPlaying

  function dismissMiniPlayer() {
    if (!dismissible) return
    logger.info(`${tag} dismissMiniPlayer`, { narrating })
    dispatch(narrating ? speakStopRequested() : miniPlayerWidgetSwiped())
  }
  function togglePlayback() {
    if (narrating) dispatch(speakStatus === 'playing' ? speakPauseRequested() : speakResumeRequested())
    else if (isPausable) void nativePlayer.pause()
    else dispatch(playPressed({ automaticRewind: true }))
  }

  const expand = useExpandGesture(book.uuid, mode === 'audio' ? format : null, placement.bottom)
  const away = useSwipeAway({
    enabled: dismissible,
    carrySeconds: projectDecel(0, 1),
    onDismiss: dismissMiniPlayer,
  })
  const gesture = useCompetingGestures(expand.gesture, away.gesture)

  const appear = useSharedValue(useReducedMotion() ? 1 : 0)
  useEffect(() => {
    appear.set(withTiming(1, { duration: 200, easing: Easing.out(Easing.quad) }))
    return () => setMiniPlayerHeight(null)
  }, [appear])
  const { offset } = away
  const motion = useAnimatedStyle(() => ({
    transform: [{ translateY: offset.get() + (1 - appear.get()) * risePoints }],
  }))
  const bar = useRef<HTMLElement>(null)
  useFocusAboveBar(bar)
  const keys: object = { onKeyDown: ({ key }: { key: string }) => key === 'Escape' && dismissMiniPlayer() }

  return (
    <GestureDetector gesture={gesture}>
      <Animated.View
        style={[{ position: 'absolute', zIndex: 90, opacity: expanding ? 0 : 1 }, placement, motion]}
      >
        <View
          {...keys}
          ref={bar as never}
          role="region"
          accessibilityLabel="Mini player"
          accessibilityActions={accessibilityActions}
          onAccessibilityAction={({ nativeEvent }) =>
            nativeEvent.actionName === 'escape' ? dismissMiniPlayer() : togglePlayback()
          }
          onLayout={({ nativeEvent }) => setMiniPlayerHeight(nativeEvent.layout.height)}
        >
          <MiniPlayerContent
            book={book}
            format={format ?? 'ebook'}
            narration={narrating}
            generating={mode === 'generating'}
            onOpen={
              narrating ? () => openReadSession({ bookUuid: book.uuid, format: 'ebook' }) : expand.onTap
            }
          />
        </View>
      </Animated.View>
    </GestureDetector>
  )
}

/** Floats above the app's screens while something is loaded for listening. */
export function MiniPlayerWidget() {
  const segments: string[] = useSegments()
  const { mode, bookUuid, format } = useAppSelector(selectShown, shallowEqual)
  const openBookUuid = useAppSelector(getCurrentlyPlayingBookUuid)
  const isPlaying = useAppSelector(getIsPlaying)
  const { currentData: book } = useGetBookQuery(bookUuid ? { uuid: bookUuid } : skipToken)
  // The playback selectors find the book's own speed and skip intervals only in the query cache
  useGetBookPreferencesQuery(bookUuid ? { uuid: bookUuid } : skipToken)
  const narrating = mode === 'narration'
  const hasBook = Boolean(book)
  const reason = miniPlayerVisibility({
    segments,
    bookUuid,
    openBookUuid,
    hasSomethingToPlay: narrating || format !== null,
    hasBook,
    finished: mode === 'audio' && !isPlaying && book?.status?.name === 'Completed',
  })
  const logVisibility = useEffectEvent((changed: string) =>
    logger.info(`${tag} visibility changed`, {
      reason: changed,
      segments,
      format,
      bookUuid,
      hasBook,
      isPlaying,
      narrating,
    }),
  )
  useEffect(() => logVisibility(reason), [reason])

  if (reason !== 'visible' || !book) return null
  return <FloatingBar book={book} mode={mode} format={format} overTabs={segments.includes('(tabs)')} />
}
