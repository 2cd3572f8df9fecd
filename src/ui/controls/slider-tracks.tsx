import { View, type LayoutChangeEvent } from 'react-native'
import Animated, {
  interpolate,
  interpolateColor,
  useAnimatedStyle,
  useReducedMotion,
  withTiming,
  type SharedValue,
} from 'react-native-reanimated'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { toRgba } from '#app/ui/theme/glass.tsx'

type TrackProps = {
  variant: 'default' | 'ios'
  compact: boolean
  trackWidth: number
  onTrackLayout: (event: LayoutChangeEvent) => void
  translateX: SharedValue<number>
  panning: SharedValue<boolean>
  thumbVisibility: SharedValue<number>
  bufferedPercent?: number
  /** False when the slider has an empty range and can't be moved. */
  showsThumb: boolean
}

const THUMB = { default: 20, ios: 16 }
const TRACK_HEIGHT = { default: 4, ios: 7 }
const IOS_TRACK_ACTIVE_HEIGHT = 13

const usePrimary = () => useColorTheme().primary

export function StandardTrack({
  variant,
  onTrackLayout,
  translateX,
  thumbVisibility,
  bufferedPercent,
  showsThumb,
}: TrackProps) {
  const primary = usePrimary()
  const reducedMotion = useReducedMotion()
  const scrubber = variant === 'ios'
  const thumb = THUMB[variant]
  const height = TRACK_HEIGHT[variant]
  const activeHeight = reducedMotion ? height : IOS_TRACK_ACTIVE_HEIGHT
  const quiet = toRgba(primary, 0.28, 'rgba(120, 120, 120, 0.25)')
  const dragged = toRgba(primary, 0.38, 'rgba(120, 120, 120, 0.32)')

  const track = useAnimatedStyle(() =>
    scrubber
      ? {
          height: interpolate(thumbVisibility.get(), [0, 1], [height, activeHeight]),
          backgroundColor: interpolateColor(thumbVisibility.get(), [0, 1], [quiet, dragged]),
        }
      : { height },
  )
  const fill = useAnimatedStyle(() => ({ width: translateX.get() }))
  const handle = useAnimatedStyle(() => ({
    opacity: scrubber ? thumbVisibility.get() : 1,
    transform: [{ translateX: translateX.get() - thumb / 2 }],
  }))
  return (
    <View
      role="presentation"
      style={{ marginHorizontal: scrubber ? 0 : thumb / 2 }}
      className="justify-center"
    >
      <Animated.View
        onLayout={onTrackLayout}
        className={scrubber ? 'overflow-hidden rounded-full' : 'bg-secondary overflow-hidden rounded-full'}
        style={track}
      >
        {bufferedPercent !== undefined && (
          <View
            pointerEvents="none"
            className="absolute inset-y-0 left-0 rounded-full"
            style={{
              width: `${bufferedPercent}%`,
              backgroundColor: toRgba(primary, 0.45, 'rgba(120, 120, 120, 0.45)'),
            }}
          />
        )}
        <Animated.View className="bg-primary absolute inset-y-0 left-0 rounded-full" style={fill} />
      </Animated.View>
      {showsThumb && (
        <Animated.View
          pointerEvents="none"
          className={
            scrubber
              ? 'absolute left-0 rounded-full bg-white shadow-[0_1px_3px_rgb(0_0_0/0.18)]'
              : 'border-primary bg-background absolute left-0 rounded-full border-2'
          }
          style={[{ width: thumb, height: thumb }, handle]}
        />
      )}
    </View>
  )
}

const MATERIAL_SIZES = {
  regular: { track: 16, handle: 44, outerRadius: 8, innerRadius: 3 },
  compact: { track: 8, handle: 24, outerRadius: 4, innerRadius: 2 },
}
const MATERIAL_HANDLE_WIDTH = 4
const MATERIAL_HANDLE_PRESSED_WIDTH = 2
/** The distance from the handle's centre to the track on each side. */
const MATERIAL_REACH = 8

export function MaterialTrack({
  compact,
  trackWidth,
  onTrackLayout,
  translateX,
  panning,
  bufferedPercent,
  showsThumb,
}: TrackProps) {
  const primary = usePrimary()
  const reducedMotion = useReducedMotion()
  const reach = showsThumb ? MATERIAL_REACH : 0
  const { track, handle, outerRadius, innerRadius } = MATERIAL_SIZES[compact ? 'compact' : 'regular']

  const active = useAnimatedStyle(() => ({ width: Math.max(translateX.get() - reach, 0) }))
  const inactive = useAnimatedStyle(() => ({ left: Math.min(translateX.get() + reach, trackWidth) }))
  const shading = useAnimatedStyle(() => ({
    width: Math.max(
      ((bufferedPercent ?? 0) / 100) * trackWidth - Math.min(translateX.get() + reach, trackWidth),
      0,
    ),
  }))
  const bar = useAnimatedStyle(() => ({
    width: withTiming(panning.get() ? MATERIAL_HANDLE_PRESSED_WIDTH : MATERIAL_HANDLE_WIDTH, {
      duration: reducedMotion ? 0 : 120,
    }),
    transform: [{ translateX: translateX.get() - MATERIAL_HANDLE_WIDTH / 2 }],
  }))
  const top = (44 - track) / 2
  return (
    <View role="presentation" onLayout={onTrackLayout} className="mx-0.5 h-11 justify-center">
      <Animated.View
        className="bg-primary absolute left-0"
        style={[
          {
            top,
            height: track,
            borderTopLeftRadius: outerRadius,
            borderBottomLeftRadius: outerRadius,
            borderTopRightRadius: innerRadius,
            borderBottomRightRadius: innerRadius,
          },
          active,
        ]}
      />
      <Animated.View
        className="bg-m3-secondary-container absolute right-0 justify-center overflow-hidden"
        style={[
          {
            top,
            height: track,
            borderTopLeftRadius: showsThumb ? innerRadius : outerRadius,
            borderBottomLeftRadius: showsThumb ? innerRadius : outerRadius,
            borderTopRightRadius: outerRadius,
            borderBottomRightRadius: outerRadius,
          },
          inactive,
        ]}
      >
        {bufferedPercent !== undefined && (
          <Animated.View
            pointerEvents="none"
            className="absolute inset-y-0 left-0"
            style={[{ backgroundColor: toRgba(primary, 0.45, 'rgba(120, 120, 120, 0.45)') }, shading]}
          />
        )}
        <View className="bg-primary absolute right-1.5 size-1 rounded-[2px]" />
      </Animated.View>
      {showsThumb && (
        <Animated.View
          pointerEvents="none"
          className="bg-primary absolute left-0 rounded-[2px]"
          style={[{ height: handle, top: (44 - handle) / 2 }, bar]}
        />
      )}
    </View>
  )
}
