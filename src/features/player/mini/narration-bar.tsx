import type { ReactNode } from 'react'
import { GestureDetector } from 'react-native-gesture-handler'
import Animated, { useAnimatedStyle } from 'react-native-reanimated'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import {
  selectSpeak,
  speakPauseRequested,
  speakResumeRequested,
  speakSkipRequested,
  speakStopRequested,
} from '#app/features/narration/speak/slice.ts'
import { formatSpeed } from '#app/features/playback/audio-preferences.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { useAnnouncement } from '#app/ui/accessibility/announce.ts'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { IconButton } from '#app/ui/controls/icon-button.tsx'
import { BAR_PLAY_BUTTON } from '#app/ui/theme/platform-classes.ts'
import { cn } from '#app/ui/theme/variants.ts'
import { BarFrame, BESIDE_PLAY, BusyControl } from './bar-frame.tsx'
import { useSwipeAway } from './swipe-away.ts'

function ControlButton({
  label,
  icon,
  className,
  disabled,
  onPress,
}: {
  label: string
  icon: string
  className?: string
  disabled?: boolean
  onPress: () => void
}) {
  return (
    <IconButton
      icon={icon}
      iconSize={18}
      className={cn('rounded-full', className)}
      accessibilityLabel={label}
      disabled={disabled}
      onPress={onPress}
    />
  )
}

function NarrationControls({ status }: { status: string }) {
  const dispatch = useAppDispatch()
  const { impactAsync } = useHapticsSetting()
  if (status === 'error')
    return <ControlButton label="Dismiss" icon="xmark" onPress={() => dispatch(speakStopRequested())} />
  const preparing = status === 'preparing'
  const playing = status === 'playing'
  return (
    <>
      <ControlButton
        label="Previous sentence"
        icon="backward.fill"
        className={BESIDE_PLAY}
        disabled={preparing}
        onPress={() => dispatch(speakSkipRequested({ delta: -1 }))}
      />
      {preparing ? (
        <BusyControl label="Preparing the voice" />
      ) : (
        <IconButton
          icon={playing ? 'pause.fill' : 'play.fill'}
          iconSize={24}
          iconClassName={BAR_PLAY_BUTTON.iconClassName}
          className={BAR_PLAY_BUTTON.buttonClassName}
          accessibilityLabel={playing ? 'Pause narration' : 'Resume narration'}
          onPress={() => {
            void impactAsync('medium')
            dispatch(playing ? speakPauseRequested() : speakResumeRequested())
          }}
        />
      )}
      <ControlButton
        label="Next sentence"
        icon="forward.fill"
        className={BESIDE_PLAY}
        disabled={preparing}
        onPress={() => dispatch(speakSkipRequested({ delta: 1 }))}
      />
    </>
  )
}

function narrationSubtitle({ status, error, voiceName, rate }: ReturnType<typeof selectSpeak>): string {
  if (status === 'error') return error ?? 'Something went wrong.'
  if (status === 'preparing') return 'Getting the voice ready…'
  return [
    status === 'paused' ? 'Paused' : 'Narrating',
    voiceName || 'On-device voice',
    formatSpeed(rate),
  ].join(' · ')
}

/** Lets the user stop a paused voice by dragging its bar down. */
function SwipeToStop({
  enabled,
  onStop,
  children,
}: {
  enabled: boolean
  onStop: () => void
  children: ReactNode
}) {
  const { gesture, offset } = useSwipeAway({ enabled, carrySeconds: 0.1, onDismiss: onStop })
  const dragged = useAnimatedStyle(() => ({ transform: [{ translateY: offset.get() }] }))
  return (
    <GestureDetector gesture={gesture}>
      <Animated.View style={dragged}>{children}</Animated.View>
    </GestureDetector>
  )
}

/** The mini player while the device's voice reads the book aloud. */
export function NarrationBar({
  book,
  onOpen,
  swipeToStop,
}: {
  book: EntryBook
  onOpen?: () => void
  swipeToStop: boolean
}) {
  const dispatch = useAppDispatch()
  const speak = useAppSelector(selectSpeak)
  const subtitle = narrationSubtitle(speak)
  useAnnouncement(speak.status === 'error' ? subtitle : undefined)
  const stoppable = speak.status === 'paused' || speak.status === 'error'
  const stop = () => void dispatch(speakStopRequested())
  const bar = (
    <BarFrame
      book={book}
      title={book.title}
      subtitle={subtitle}
      subtitleLines={speak.status === 'error' ? 3 : 1}
      button={{
        onPress: onOpen,
        accessibilityHint: onOpen && 'Opens the book',
        ...(stoppable && {
          accessibilityActions: [{ name: 'escape', label: 'Stop narration' }],
          onAccessibilityAction: stop,
        }),
      }}
      controls={<NarrationControls status={speak.status} />}
    />
  )
  // The floating mini player handles swipes itself. A gesture in here would take them from it
  if (!swipeToStop) return bar
  return (
    <SwipeToStop enabled={stoppable} onStop={stop}>
      {bar}
    </SwipeToStop>
  )
}
