import { Pressable, View, type ViewProps } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Switch } from '#app/ui/controls/switch.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { Stepper, type StepperProps } from './stepper.tsx'
import { formatNumber } from './stepping.ts'

type Density = 'default' | 'compact'

export const SETTINGS_LABEL_CLASS = IS_ANDROID ? 'text-base font-medium' : 'text-base font-normal'

const rowClass = (density: Density, direction: 'row' | 'column') =>
  cn(
    'gap-4 px-4 py-2',
    density === 'compact' ? 'min-h-11' : IS_ANDROID ? 'min-h-16' : 'min-h-14',
    direction === 'row' ? 'flex-row items-center justify-between' : 'flex-col items-start justify-center',
  )

export function SettingsRow({
  density = 'default',
  direction = 'row',
  className,
  ...props
}: ViewProps & { density?: Density; direction?: 'row' | 'column' }) {
  return <View className={cn(rowClass(density, direction), className)} {...props} />
}

export function SettingsSwitchRow({
  label,
  checked,
  onCheckedChange,
  density = 'default',
  testID,
}: {
  label: string
  checked: boolean
  onCheckedChange: (checked: boolean) => unknown
  density?: Density
  testID?: string
}) {
  const content = (
    <>
      <Text className={cn(SETTINGS_LABEL_CLASS, 'min-w-0 shrink')}>{label}</Text>
      <Switch
        checked={checked}
        onCheckedChange={onCheckedChange}
        accessibilityLabel={label}
        accessibilityHint="Double tap to toggle"
        testID={testID}
      />
    </>
  )
  if (!IS_ANDROID) return <SettingsRow density={density}>{content}</SettingsRow>
  return (
    <Pressable
      // The switch represents the whole row for screen readers
      accessible={false}
      tabIndex={-1}
      // The caller reports a failure, as after a tap on the switch
      onPress={() => void Promise.resolve(onCheckedChange(!checked)).catch(() => {})}
      android_ripple={{ color: 'rgba(128, 128, 128, 0.2)' }}
      className={cn(rowClass(density, 'row'), 'active:bg-secondary/60')}
    >
      {content}
    </Pressable>
  )
}

export function SettingsNumericStepperRow({
  label,
  valueSuffix = '',
  decimalPlaces = 2,
  density = 'default',
  ...stepper
}: Omit<StepperProps, 'valueLabel' | 'className'> & {
  label: string
  valueSuffix?: string
  decimalPlaces?: number
  density?: Density
}) {
  const valueText = formatNumber(stepper.value, decimalPlaces) + valueSuffix
  return (
    <SettingsRow density={density}>
      <Text className={cn(SETTINGS_LABEL_CLASS, 'min-w-0 shrink')}>{label}</Text>
      <View className="flex-row items-center gap-3">
        {!IS_ANDROID && (
          <Text className="web:rtl:text-left min-w-10 text-right text-sm tabular-nums">{valueText}</Text>
        )}
        <Stepper {...stepper} valueLabel={valueText} />
      </View>
    </SettingsRow>
  )
}
