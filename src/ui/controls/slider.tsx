import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { View, type LayoutChangeEvent } from 'react-native'
import {
  GestureDetector,
  PointerType,
  useCompetingGestures,
  usePanGesture,
  useTapGesture,
} from 'react-native-gesture-handler'
import { useReducedMotion, useSharedValue, withTiming } from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import { IS_ANDROID } from '#app/platform/system.ts'
import { cn } from '#app/ui/variants.ts'
import { percentOfRange, valueAtShare } from './slider-scale.ts'
import { MaterialTrack, StandardTrack } from './slider-tracks.tsx'

/** How long the finger must rest before `onValueChange` is called during a drag. */
const CHANGE_DEBOUNCE_MS = 50
const THUMB_REVEAL_MS = 120
const THUMB_HIDE_MS = 180

export type SliderProps = {
  start: number
  stop: number
  /** Dragged values are multiples of it. */
  step: number
  value: number
  /** How much has been loaded, in the same unit. */
  buffered?: number
  onValueChange: (value: number) => void
  /** Called with the value at the end of a drag or a key press. */
  onValueCommit?: (value: number) => void
  onPanStart?: () => void
  onPanStop?: () => void
  disabled?: boolean
  /** "ios" is the media player's slider, whose thumb is visible only during a drag. */
  variant?: 'default' | 'ios'
  androidCompact?: boolean
  className?: string
  accessibilityLabel?: string
  accessibilityHint?: string
  accessibilityValueText?: string
}

/** A slider whose thumb follows the finger without rendering. The caller is notified once the finger rests. */
export function Slider({
  start,
  stop,
  step,
  value,
  buffered,
  onValueChange,
  onValueCommit,
  onPanStart,
  onPanStop,
  disabled = false,
  variant = 'default',
  androidCompact = false,
  className,
  accessibilityLabel,
  accessibilityHint,
  accessibilityValueText,
}: SliderProps) {
  const scale = { start, stop, step }
  const hasRange = stop > start
  const enabled = !disabled && hasRange
  const hidesThumb = variant === 'ios' && !IS_ANDROID
  const reducedMotion = useReducedMotion()

  const [trackWidth, setTrackWidth] = useState(0)
  const translateX = useSharedValue(0)
  const startTranslateX = useSharedValue(0)
  const panning = useSharedValue(false)
  const thumbVisibility = useSharedValue(hidesThumb ? 0 : 1)

  // After every change of the value, even a tiny one, because a drag may have moved the thumb
  useLayoutEffect(() => {
    const rest = (percentOfRange(value, { start, stop, step }) / 100) * trackWidth
    if (trackWidth && !panning.get() && translateX.get() !== rest) translateX.set(rest)
  }, [value, start, stop, step, trackWidth, panning, translateX])
  useLayoutEffect(() => {
    thumbVisibility.set(hidesThumb ? 0 : 1)
  }, [hidesThumb, thumbVisibility])

  const pending = useRef<{ timer: ReturnType<typeof setTimeout>; value: number }>(undefined)
  const latest = useRef({ onValueChange, onValueCommit, onPanStart, onPanStop })
  useLayoutEffect(() => {
    latest.current = { onValueChange, onValueCommit, onPanStart, onPanStop }
  })
  const deliverPending = () => {
    if (!pending.current) return
    clearTimeout(pending.current.timer)
    const { value: waiting } = pending.current
    pending.current = undefined
    latest.current.onValueChange(waiting)
  }
  useEffect(() => () => clearTimeout(pending.current?.timer), [pending])
  const begin = () => latest.current.onPanStart?.()
  const move = (next: number) => {
    clearTimeout(pending.current?.timer)
    pending.current = { timer: setTimeout(deliverPending, CHANGE_DEBOUNCE_MS), value: next }
  }
  const end = (last: number | null) => {
    deliverPending()
    if (last !== null) latest.current.onValueCommit?.(last)
    latest.current.onPanStop?.()
  }

  const pan = usePanGesture({
    enabled,
    activeOffsetX: [-10, 10],
    failOffsetY: [-5, 5],
    onActivate: () => {
      'worklet'
      panning.set(true)
      startTranslateX.set(translateX.get())
      if (hidesThumb) thumbVisibility.set(withTiming(1, { duration: reducedMotion ? 0 : THUMB_REVEAL_MS }))
      scheduleOnRN(begin)
    },
    onUpdate: ({ translationX }) => {
      'worklet'
      if (!trackWidth) return
      translateX.set(Math.min(Math.max(startTranslateX.get() + translationX, 0), trackWidth))
      scheduleOnRN(move, valueAtShare(translateX.get() / trackWidth, scale))
    },
    onDeactivate: () => {
      'worklet'
      panning.set(false)
      if (hidesThumb) thumbVisibility.set(withTiming(0, { duration: reducedMotion ? 0 : THUMB_HIDE_MS }))
      scheduleOnRN(end, trackWidth ? valueAtShare(translateX.get() / trackWidth, scale) : null)
    },
  })

  const apply = (wanted: number) => {
    const next = Math.min(Math.max(wanted, start), stop)
    if (!enabled || next === value) return
    onPanStart?.()
    onValueChange(next)
    onValueCommit?.(next)
    onPanStop?.()
  }
  // Touch can only drag, so that an accidental touch doesn't change the position. With a mouse, a click jumps
  const click = useTapGesture({
    enabled,
    runOnJS: true,
    onActivate: ({ x, pointerType }) => {
      if (trackWidth && pointerType === PointerType.MOUSE) apply(valueAtShare(x / trackWidth, scale))
    },
  })
  const gesture = useCompetingGestures(pan, click)
  const onKeyDown = (event: { key: string; preventDefault: () => void }) => {
    const wanted = {
      ArrowRight: value + step,
      ArrowUp: value + step,
      ArrowLeft: value - step,
      ArrowDown: value - step,
      Home: start,
      End: stop,
    }[event.key]
    if (wanted === undefined) return
    event.preventDefault()
    apply(wanted)
  }

  const Track = IS_ANDROID ? MaterialTrack : StandardTrack
  return (
    <GestureDetector gesture={gesture} touchAction="pan-y">
      <View
        className={cn(
          // The gesture detector's `touchAction` has no effect, and a finger on the slider couldn't scroll the page
          'min-h-11 w-full cursor-pointer touch-pan-y! justify-center rounded-lg',
          disabled && 'opacity-50',
          className,
        )}
        accessible
        accessibilityRole="adjustable"
        accessibilityLabel={accessibilityLabel}
        accessibilityHint={accessibilityHint}
        accessibilityActions={[
          { name: 'increment', label: 'Increase value' },
          { name: 'decrement', label: 'Decrease value' },
        ]}
        onAccessibilityAction={({ nativeEvent }) =>
          apply(nativeEvent.actionName === 'increment' ? value + step : value - step)
        }
        aria-valuemin={start}
        aria-valuemax={stop}
        aria-valuenow={value}
        aria-valuetext={accessibilityValueText}
        aria-disabled={!enabled}
        tabIndex={enabled ? 0 : -1}
        {...({ onKeyDown } as object)}
      >
        <Track
          variant={variant}
          compact={androidCompact}
          trackWidth={trackWidth}
          onTrackLayout={({ nativeEvent }: LayoutChangeEvent) => setTrackWidth(nativeEvent.layout.width)}
          translateX={translateX}
          panning={panning}
          thumbVisibility={thumbVisibility}
          bufferedPercent={
            buffered === undefined ? undefined : Math.min(Math.max(percentOfRange(buffered, scale), 0), 100)
          }
          showsThumb={hasRange}
        />
      </View>
    </GestureDetector>
  )
}
