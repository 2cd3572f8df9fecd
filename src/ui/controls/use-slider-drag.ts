import { useEffect, useLayoutEffect, useRef } from 'react'
import { usePanGesture } from 'react-native-gesture-handler'
import { useReducedMotion, useSharedValue, withTiming } from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import { percentOfRange, type SliderScale, valueAtShare } from './slider-scale.ts'

/** How long the finger must rest before `onValueChange` is called during a drag. */
const CHANGE_DEBOUNCE_MS = 50
const THUMB_REVEAL_MS = 120
const THUMB_HIDE_MS = 180

export type SliderCallbacks = {
  onValueChange: (value: number) => void
  /** Called with the value at the end of a drag or a key press. */
  onValueCommit?: (value: number) => void
  onPanStart?: () => void
  onPanStop?: () => void
}

/** Moves a slider's thumb with the finger, without rendering, and notifies the caller once the finger rests. */
export function useSliderDrag({
  scale,
  value,
  enabled,
  trackWidth,
  hidesThumb,
  callbacks,
}: {
  scale: SliderScale
  value: number
  enabled: boolean
  trackWidth: number
  /** The thumb is visible only during a drag. */
  hidesThumb: boolean
  callbacks: SliderCallbacks
}) {
  const { start, stop, step } = scale
  const reducedMotion = useReducedMotion()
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
  const latest = useRef(callbacks)
  useLayoutEffect(() => {
    latest.current = callbacks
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

  return { pan, translateX, panning, thumbVisibility }
}
