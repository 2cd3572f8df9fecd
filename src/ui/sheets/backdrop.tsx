import { Pressable } from 'react-native'
import { cn } from '#app/ui/variants.ts'

/** What lies around a menu, sheet or question: a tap on it leaves them. */
export const Backdrop = ({ onPress, className }: { onPress: () => void; className?: string }) => (
  <Pressable
    accessible={false}
    // Not -1: a dialog gives the focus to the first element that can take it, and this one would show nothing
    tabIndex={null as never}
    onPress={onPress}
    className={cn('absolute inset-0 cursor-default', className)}
  />
)
