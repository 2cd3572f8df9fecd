import { Pressable } from 'react-native'
import { cn } from '#app/ui/theme/variants.ts'

/** The area around a menu, sheet or dialog. A tap on it closes them. */
export const Backdrop = ({ onPress, className }: { onPress: () => void; className?: string }) => (
  <Pressable
    accessible={false}
    // Not -1, because a dialog focuses the first focusable element, and on this one the focus would be invisible
    tabIndex={null as never}
    onPress={({ nativeEvent }) => {
      // The second half of a double click on the button that opened it must not close it again
      if ((nativeEvent as unknown as MouseEvent).detail < 2) onPress()
    }}
    className={cn('absolute inset-0 cursor-default', className)}
  />
)
