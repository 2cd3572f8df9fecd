import { Button } from '#app/ui/button.tsx'
import { Icon } from '#app/ui/icon.tsx'

/** What a row shows behind it when it is swiped aside. */
export const ToolbarSwipeDeleteAction = ({
  onPress,
  what = 'bookmark',
}: {
  onPress: () => void
  what?: string
}) => (
  <Button
    variant="destructive"
    className="h-full w-20 rounded-none"
    accessibilityLabel={`Delete ${what}`}
    accessibilityHint={`Removes this ${what}`}
    onPress={onPress}
  >
    <Icon name="trash" size={24} className="text-destructive-foreground" />
  </Button>
)
