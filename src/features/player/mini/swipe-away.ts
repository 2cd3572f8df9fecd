import { usePanGesture } from 'react-native-gesture-handler'
import { Easing, useSharedValue, withSpring, withTiming } from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import { ignoreClick } from '#app/ui/sheets/vertical-drag.ts'
import { SMOOTH } from '#app/ui/theme/motion.ts'

const thresholdPoints = 64
const slidePoints = 160

/**
 * Makes a bar that can be swiped down and away. If it isn't `enabled`, it moves a little and returns; otherwise the
 * browser would treat the swipe as a click. `carrySeconds` is how long a released bar is assumed to keep its speed.
 */
export function useSwipeAway({
  enabled,
  carrySeconds,
  onDismiss,
}: {
  enabled: boolean
  carrySeconds: number
  onDismiss: () => void
}) {
  const offset = useSharedValue(0)
  function dismiss() {
    onDismiss()
    offset.set(0)
  }
  const gesture = usePanGesture({
    activeOffsetY: 12,
    onUpdate: ({ translationY }) => {
      'worklet'
      offset.set(Math.max(0, enabled ? translationY : translationY / 6))
    },
    onDeactivate: ({ translationY, velocityY }) => {
      'worklet'
      scheduleOnRN(ignoreClick)
      if (!enabled || translationY + velocityY * carrySeconds <= thresholdPoints) {
        offset.set(withSpring(0, { ...SMOOTH, velocity: velocityY }))
        return
      }
      offset.set(
        withTiming(slidePoints, { duration: 200, easing: Easing.out(Easing.quad) }, (finished) => {
          if (finished) scheduleOnRN(dismiss)
        }),
      )
    },
  })
  return { gesture, offset }
}
