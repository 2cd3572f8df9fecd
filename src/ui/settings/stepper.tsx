import { Pressable, View } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { canStep, roundToStep, stepped } from './stepping.ts'

export type StepperProps = {
  value: number
  min: number
  max: number
  step: number
  onValueChange: (value: number) => void
  disabled?: boolean
  accessibilityLabel?: string
  accessibilityHint?: string
  /** Shown between the buttons in the Material look; elsewhere the row shows the value itself. */
  valueLabel?: string
}

export function Stepper({
  value,
  min,
  max,
  step,
  onValueChange,
  disabled = false,
  accessibilityLabel,
  accessibilityHint,
  valueLabel,
}: StepperProps) {
  const haptics = useHapticsSetting()
  const range = { min, max, step }
  const button = (direction: -1 | 1) => {
    const enabled = !disabled && canStep(value, direction, range)
    return (
      <Pressable
        role="button"
        accessibilityLabel={`${direction < 0 ? 'Decrease' : 'Increase'} ${accessibilityLabel ?? 'value'}`}
        accessibilityHint={accessibilityHint}
        aria-disabled={!enabled}
        disabled={!enabled}
        onPress={() => {
          onValueChange(stepped(value, direction, range))
          void haptics.selectionAsync()
        }}
        className={cn(
          'h-full w-11 items-center justify-center active:opacity-65',
          IS_ANDROID && 'bg-m3-secondary-container rounded-md',
          IS_ANDROID && (direction < 0 ? 'rounded-s-[22px]' : 'rounded-e-[22px]'),
          !enabled && 'opacity-35',
        )}
      >
        <Icon
          name={direction < 0 ? 'minus' : 'plus'}
          size={IS_ANDROID ? 20 : 18}
          className={IS_ANDROID ? 'text-m3-on-secondary-container' : undefined}
        />
      </Pressable>
    )
  }
  return (
    <View
      role="group"
      accessibilityLabel={`${accessibilityLabel ?? 'value'}: ${valueLabel ?? roundToStep(value, step)}`}
      accessibilityHint={accessibilityHint}
      className={cn(
        'h-11 flex-row items-center',
        IS_ANDROID ? 'gap-0.5' : 'bg-secondary rounded-full',
        disabled && 'opacity-50',
      )}
    >
      {button(-1)}
      {!IS_ANDROID && <View className="bg-border h-6 w-px" />}
      {IS_ANDROID && valueLabel !== undefined && (
        <View className="bg-m3-surface-container-highest h-full min-w-15 items-center justify-center rounded-md px-2">
          <Text className="text-sm font-semibold tabular-nums">{valueLabel}</Text>
        </View>
      )}
      {button(1)}
    </View>
  )
}
