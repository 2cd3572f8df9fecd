import { type ReactNode, useRef } from 'react'
import { View } from 'react-native'
import Swipeable, { type SwipeableMethods } from 'react-native-gesture-handler/ReanimatedSwipeable'
import Animated, { type SharedValue, useAnimatedStyle } from 'react-native-reanimated'
import { Button } from '#app/ui/controls/button.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { ignoreClick } from '#app/ui/sheets/vertical-drag.ts'

/** The button that is revealed when a row is swiped. */
export const ToolbarSwipeDeleteAction = ({
  what = 'bookmark',
  ...handlers
}: {
  onPress: () => void
  onFocus?: () => void
  onBlur?: () => void
  what?: string
}) => (
  <Button
    variant="destructive"
    className="h-full w-20 rounded-none"
    accessibilityLabel={`Delete ${what}`}
    accessibilityHint={`Removes this ${what}`}
    {...handlers}
  >
    <Icon name="trash" size={24} className="text-destructive-foreground" />
  </Button>
)

/** Hides the actions of a closed row, because most rows are translucent. */
function HiddenWhileClosed({ progress, children }: { progress: SharedValue<number>; children: ReactNode }) {
  const style = useAnimatedStyle(() => ({ opacity: progress.get() > 0.01 ? 1 : 0 }))
  return <Animated.View style={style}>{children}</Animated.View>
}

/** A row that can be swiped to reveal its actions, which doesn't count as a press. */
export function SwipeRow({
  actions,
  children,
}: {
  actions: (row: SwipeableMethods) => ReactNode
  children: ReactNode
}) {
  const dragging = useRef(false)
  const startDrag = () => {
    dragging.current = true
  }
  // With a mouse, a swipe ends with a click on the row
  const endDrag = () => {
    if (dragging.current) ignoreClick()
    dragging.current = false
  }
  return (
    // The gesture library's `pan-y` has no effect on the web, and a finger on a row couldn't scroll the list
    <View className="**:touch-pan-y!">
      <Swipeable
        onSwipeableOpenStartDrag={startDrag}
        onSwipeableCloseStartDrag={startDrag}
        onSwipeableWillOpen={endDrag}
        onSwipeableWillClose={endDrag}
        renderRightActions={(progress, _translation, row) => (
          <HiddenWhileClosed progress={progress}>{actions(row)}</HiddenWhileClosed>
        )}
      >
        {children}
      </Swipeable>
    </View>
  )
}

/** A row that reveals its delete button when it is swiped, or when the button gets the focus. */
export const SwipeDeleteRow = ({
  onDelete,
  what,
  children,
}: {
  onDelete: () => void
  what?: string
  children: ReactNode
}) => (
  <SwipeRow
    actions={(row) => (
      <ToolbarSwipeDeleteAction
        what={what}
        onPress={onDelete}
        onFocus={() => row.openRight()}
        onBlur={() => row.close()}
      />
    )}
  >
    {children}
  </SwipeRow>
)
