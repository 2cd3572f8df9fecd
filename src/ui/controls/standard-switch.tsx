import { Pressable, View } from 'react-native'
import { cn } from '#app/ui/theme/variants.ts'
import type { SwitchLookProps } from './switch.tsx'

export function StandardSwitch({
  value,
  onValueChange,
  disabled = false,
  trackColor,
  ...accessibility
}: SwitchLookProps) {
  return (
    <Pressable
      role="switch"
      aria-checked={value}
      aria-disabled={disabled}
      disabled={disabled}
      hitSlop={8}
      onPress={() => onValueChange?.(!value)}
      className={cn('h-11 justify-center rounded-full', disabled && 'opacity-50')}
      {...accessibility}
    >
      <View
        className={cn(
          'h-8 w-13 rounded-full p-0.5 transition-colors duration-200',
          value ? 'bg-primary' : 'bg-ring/60 dark:bg-m3-outline-variant',
        )}
        style={value && trackColor?.true ? { backgroundColor: trackColor.true } : undefined}
      >
        <View
          className={cn(
            'size-7 rounded-full shadow-sm transition-transform duration-200',
            value
              ? 'bg-primary-foreground translate-x-5 rtl:-translate-x-5'
              : 'bg-background dark:bg-foreground',
          )}
        />
      </View>
    </Pressable>
  )
}
