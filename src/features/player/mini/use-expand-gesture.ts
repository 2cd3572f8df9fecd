import { useWindowDimensions } from 'react-native'
import { usePanGesture } from 'react-native-gesture-handler'
import { useReducedMotion, withSpring } from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import { openListenSession } from '#app/features/navigation/open-media.ts'
import { MINI_BAR_HEIGHT } from '#app/features/navigation/overlay-insets.ts'
import type { AudioFormat } from '#app/features/playback/track-records.ts'
import {
  armExpandFailsafe,
  endExpand,
  expandProgress,
  isExpanding,
  startExpand,
} from '#app/features/player/expand-store.ts'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { ignoreClick } from '#app/ui/sheets/vertical-drag.ts'
import { projectDecel, SMOOTH, SNAPPY } from '#app/ui/theme/motion.ts'

/** Grows the mini player into the full one, by a tap or by a swipe up. Without a format there is nothing to open. */
export function useExpandGesture(bookUuid: string, format: AudioFormat | null, miniBottom: number) {
  const reducedMotion = useReducedMotion()
  const { impactAsync } = useHapticsSetting()
  const growDistance = useWindowDimensions().height - miniBottom - MINI_BAR_HEIGHT

  function start() {
    if (format && !reducedMotion) startExpand(bookUuid, format, miniBottom)
  }
  function open() {
    if (format) openListenSession({ bookUuid, format })
    armExpandFailsafe()
  }
  function commit() {
    open()
    void impactAsync('medium')
  }
  function onTap() {
    start()
    if (isExpanding()) expandProgress.set(withSpring(1, SNAPPY))
    open()
  }

  const gesture = usePanGesture({
    enabled: format !== null,
    activeOffsetY: -12,
    onActivate: () => {
      'worklet'
      scheduleOnRN(start)
    },
    onUpdate: ({ translationY }) => {
      'worklet'
      if (!reducedMotion) expandProgress.set(Math.min(1, Math.max(0, -translationY / growDistance)))
    },
    onDeactivate: ({ translationY, velocityY }) => {
      'worklet'
      scheduleOnRN(ignoreClick)
      const velocity = -velocityY / growDistance
      if (projectDecel(-translationY, -velocityY) / growDistance > 0.3 || velocity > 1) {
        if (!reducedMotion) expandProgress.set(withSpring(1, { ...SNAPPY, velocity }))
        scheduleOnRN(commit)
      } else if (!reducedMotion)
        expandProgress.set(
          withSpring(0, { ...SMOOTH, velocity }, (finished) => {
            if (finished) scheduleOnRN(endExpand)
          }),
        )
    },
  })
  return { gesture, onTap }
}
