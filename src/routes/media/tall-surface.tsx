import { type ReactNode, useMemo, useState } from 'react'
import { useWindowDimensions, View } from 'react-native'
import Animated, {
  useAnimatedStyle,
  useReducedMotion,
  useSharedValue,
  withSpring,
} from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import type { MediaSurfaceKind } from '#app/features/playback/open-request.ts'
import type { TallSession } from '#app/features/player/tall-session.ts'
import { unreachable } from '#app/ui/accessibility/accessibility.ts'
import { settleTarget } from './media-params.ts'

const handoverSpring = { damping: 26, stiffness: 240, mass: 1, overshootClamping: true }

/** Returns the state of the split between the two panes. The mode changes only after the move to a pane has ended. */
export function useSplit(startMode: MediaSurfaceKind): { mode: MediaSurfaceKind; session: TallSession } {
  const screenHeight = useWindowDimensions().height
  const reducedMotion = useReducedMotion()
  const [mode, setMode] = useState(startMode)
  const pos = useSharedValue(startMode === 'read' ? 1 : 0)

  const session = useMemo((): TallSession => {
    function moveTo(target: 0 | 1, velocity = 0, done?: () => void) {
      function finish(arrived: boolean) {
        if (arrived) setMode(target ? 'read' : 'listen')
        done?.()
      }
      if (reducedMotion) {
        pos.set(target)
        finish(true)
      } else
        pos.set(
          withSpring(target, { ...handoverSpring, velocity }, (finished) =>
            scheduleOnRN(finish, finished === true),
          ),
        )
    }
    return {
      pos,
      screenHeight,
      enabled: true,
      settle: (velocity, done) =>
        moveTo(settleTarget(pos.get(), velocity, screenHeight), -velocity / screenHeight, done),
      goListen: () => moveTo(0),
      goRead: () => moveTo(1),
    }
  }, [pos, screenHeight, reducedMotion])
  return { mode, session }
}

/** Two panes, each as high as the screen, with the player above. Only the visible one can be pressed and focused. */
export function TallSurface({
  pos,
  screenHeight,
  mode,
  top,
  bottom,
}: Pick<TallSession, 'pos' | 'screenHeight'> & {
  mode: MediaSurfaceKind
  top: ReactNode
  bottom: ReactNode
}) {
  const offset = useAnimatedStyle(() => ({ transform: [{ translateY: -pos.get() * screenHeight }] }))
  return (
    <View className="flex-1 overflow-clip">
      <Animated.View style={offset}>
        <View style={{ height: screenHeight }} {...unreachable(mode !== 'listen')}>
          {top}
        </View>
        <View style={{ height: screenHeight }} {...unreachable(mode !== 'read')}>
          {bottom}
        </View>
      </Animated.View>
    </View>
  )
}
