import { View } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { cn } from '#app/ui/variants.ts'

/** Between the rows of a long list: a thin line, and on Android a gap. */
export const ListSeparator = ({ className }: { className?: string }) => (
  <View className={cn('h-px', !IS_ANDROID && 'bg-border/40', className)} />
)
