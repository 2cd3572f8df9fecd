import { type ReactNode, useRef } from 'react'
import Swipeable from 'react-native-gesture-handler/ReanimatedSwipeable'
import { Button } from '#app/ui/button.tsx'
import { Icon } from '#app/ui/icon.tsx'
import { ignoreClick } from '#app/ui/sheets/vertical-drag.ts'

/** What a row shows behind it when it is swiped aside. */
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

/** A row that slides aside for its delete button: by a swipe, or when the keyboard reaches that button. */
export function SwipeDeleteRow({ onDelete, children }: { onDelete: () => void; children: ReactNode }) {
  const dragging = useRef(false)
  const startDrag = () => {
    dragging.current = true
  }
  // A mouse ends its swipe with a click on the row
  const endDrag = () => {
    if (dragging.current) ignoreClick()
    dragging.current = false
  }
  return (
    <Swipeable
      onSwipeableOpenStartDrag={startDrag}
      onSwipeableCloseStartDrag={startDrag}
      onSwipeableWillOpen={endDrag}
      onSwipeableWillClose={endDrag}
      renderRightActions={(_progress, _translation, row) => (
        <ToolbarSwipeDeleteAction
          onPress={onDelete}
          onFocus={() => row.openRight()}
          onBlur={() => row.close()}
        />
      )}
    >
      {children}
    </Swipeable>
  )
}
