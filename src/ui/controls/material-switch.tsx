import { Pressable, View } from 'react-native'
import { Icon } from '#app/ui/icons/icon.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import type { SwitchLookProps } from './switch.tsx'

export function MaterialSwitch({
  value,
  onValueChange,
  disabled = false,
  accessibilityLabel,
  accessibilityHint,
  testID,
}: SwitchLookProps) {
  return (
    <Pressable
      role="switch"
      aria-checked={value}
      aria-disabled={disabled}
      accessibilityLabel={accessibilityLabel}
      accessibilityHint={accessibilityHint}
      testID={testID}
      disabled={disabled}
      hitSlop={8}
      onPress={() => onValueChange?.(!value)}
      className={cn(
        'border-m3-outline bg-m3-surface-container-highest h-8 w-13 justify-center rounded-full border-2',
        value && 'border-primary bg-primary',
        disabled && 'opacity-40',
      )}
    >
      <View
        className={cn(
          'bg-m3-outline ms-1.5 size-4 items-center justify-center rounded-full',
          value && 'bg-primary-foreground ms-5.5 size-6',
        )}
      >
        {value && <Icon name="checkmark" size={16} className="text-primary" />}
      </View>
    </Pressable>
  )
}
