import { View } from 'react-native'
import { nativePlayer } from '#app/core/native/native-player.ts'
import { getSkipBackwardSeconds, getSkipForwardSeconds } from '#app/features/playback/selectors.ts'
import { useAppSelector } from '#app/store/hooks.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

type Direction = 'backward' | 'forward'

/** A circling arrow around the number of seconds. The symbol font numbers too few intervals, so this draws the number. */
export function SkipIcon({
  direction,
  seconds,
  size,
}: {
  direction: Direction
  seconds: number
  size: number
}) {
  return (
    <View aria-hidden className="items-center justify-center" style={{ width: size, height: size }}>
      <Icon
        name="gobackward.15"
        size={size}
        className={cn('absolute', direction === 'forward' && '-scale-x-100')}
      />
      <Text
        allowFontScaling={false}
        selectable={false}
        className="font-bold"
        style={{ fontSize: size * 0.3, lineHeight: size * 0.3, marginTop: size * 0.1 }}
      >
        {seconds}
      </Text>
    </View>
  )
}

/** Skips by the chosen interval. `onSkip` is called first. */
export function SkipButton({
  direction,
  size,
  className,
  onSkip,
}: {
  direction: Direction
  size: number
  className?: string
  onSkip: (seconds: number) => void
}) {
  const forward = direction === 'forward'
  const seconds = useAppSelector(forward ? getSkipForwardSeconds : getSkipBackwardSeconds)
  return (
    <Button
      variant="ghost"
      size="icon"
      className={cn('rounded-full', className)}
      accessibilityLabel={`${forward ? 'Skip forward' : 'Rewind'} ${seconds} seconds`}
      onPress={() => {
        onSkip(seconds)
        void nativePlayer.seekBy(forward ? seconds : -seconds)
      }}
    >
      <SkipIcon direction={direction} seconds={seconds} size={size} />
    </Button>
  )
}
