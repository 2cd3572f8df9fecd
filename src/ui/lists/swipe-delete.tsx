import { Button } from '#app/ui/button.tsx'
import { Icon } from '#app/ui/icon.tsx'

/** What a bookmark's row shows behind it when it is swiped aside. */
export const ToolbarSwipeDeleteAction = ({ onPress }: { onPress: () => void }) => (
  <Button
    variant="destructive"
    className="h-full w-20 rounded-none"
    accessibilityLabel="Delete bookmark"
    accessibilityHint="Removes this bookmark"
    onPress={onPress}
  >
    <Icon name="trash" size={24} className="text-destructive-foreground" />
  </Button>
)
