import { Pressable } from 'react-native'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

/** A pill that switches one filter on and off. */
export const FilterChip = ({
  label,
  selected,
  onPress,
}: {
  label: string
  selected: boolean
  onPress: () => void
}) => (
  <Pressable
    role="button"
    accessibilityLabel={label}
    aria-pressed={selected}
    hitSlop={6}
    onPress={onPress}
    className={cn(
      'bg-secondary min-h-8 max-w-full items-center justify-center rounded-full px-3.5 active:opacity-60',
      // hitSlop doesn't work in the browser
      'after:absolute after:inset-x-0 after:-inset-y-1.5',
      selected && 'bg-foreground',
    )}
  >
    <Text numberOfLines={1} className={cn('text-sm font-semibold', selected && 'text-background')}>
      {label}
    </Text>
  </Pressable>
)
