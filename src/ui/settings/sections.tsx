import type { ComponentProps, ReactNode } from 'react'
import { Pressable, View } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { SectionHeader } from '#app/ui/lists/list-section.tsx'
import { ChoiceMenu } from '#app/ui/menus/choice-menu.tsx'
import { Text, type TextProps } from '#app/ui/text/text.tsx'
import { GLASS_PANEL_RADIUS, GlassCard } from '#app/ui/theme/glass.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { SETTINGS_LABEL_CLASS, SettingsRow } from './rows.tsx'

type Density = 'default' | 'compact'
type SectionLabelProps = {
  label: string
  actionLabel?: string
  onPressAction?: () => void
  actionDisabled?: boolean
  className?: string
}

function SectionLabel({
  label,
  actionLabel,
  onPressAction,
  actionDisabled = false,
  className,
}: SectionLabelProps) {
  const { selectionAsync } = useHapticsSetting()
  const press = () => {
    void selectionAsync()
    onPressAction?.()
  }
  return (
    <View className={cn('min-h-8 flex-row items-center justify-between px-4', className)}>
      <SectionHeader>{label}</SectionHeader>
      {!!actionLabel && onPressAction && (
        <Pressable
          role="button"
          accessibilityLabel={actionLabel}
          disabled={actionDisabled}
          onPress={press}
          className="-my-1.5 min-h-11 min-w-11 items-end justify-center active:opacity-60"
        >
          <Text className={cn('text-primary text-sm', actionDisabled && 'opacity-50')}>{actionLabel}</Text>
        </Pressable>
      )}
    </View>
  )
}

export const SettingsSection = ({
  children,
  className,
  ...label
}: SectionLabelProps & { children?: ReactNode }) => (
  <View className={cn('mb-5', className)}>
    <SectionLabel {...label} />
    {children}
  </View>
)

export const SettingsControlRow = ({
  label,
  control,
  className,
  ...row
}: {
  label: string
  control: ReactNode
  density?: Density
  className?: string
}) => (
  // With large text, the control moves below the label before a word of the label would be broken
  <SettingsRow {...row} className={cn('flex-wrap gap-y-1', className)}>
    <Text className={cn(SETTINGS_LABEL_CLASS, 'min-w-min shrink grow basis-[min-content]')}>{label}</Text>
    <View className="ms-auto min-w-min shrink items-end">{control}</View>
  </SettingsRow>
)

export type SettingsChoiceOption<Value> = { label: string; value: Value }

/** On Android, opens a menu of the options. Elsewhere, `onPressIOS` opens the page's own list of choices. */
export function SettingsChoiceRow<Value>({
  title,
  valueLabel,
  options,
  selected,
  onSelect,
  onPressIOS,
  chevron,
  className,
}: {
  title: string
  valueLabel: string
  options: readonly SettingsChoiceOption<Value>[]
  selected: Value
  onSelect: (value: Value) => void
  onPressIOS: () => void
  chevron?: boolean
  className?: string
}) {
  if (!IS_ANDROID)
    return (
      <ListRow
        title={title}
        subtitle={valueLabel}
        allowMultilineSubtitle
        chevron={chevron}
        className={className}
        onPress={() => onPressIOS()}
      />
    )
  return (
    <ChoiceMenu accessibilityLabel={`${title}, ${valueLabel}`} {...{ options, selected, onSelect }}>
      <ListRow
        title={title}
        className={className}
        trailing={
          <View className="flex-row items-center gap-1">
            <RowValue>{valueLabel}</RowValue>
            <Icon name="chevron.down" size={20} />
          </View>
        }
      />
    </ChoiceMenu>
  )
}

export const SettingsDescription = ({ className, ...rest }: TextProps) => (
  <Text variant="muted" {...rest} className={cn('px-4 py-2 text-sm', className)} />
)

export const SettingsDivider = ({ inset }: { inset?: 'start' }) => (
  <View className={IS_ANDROID ? 'bg-background h-0.5' : cn('bg-border/65 h-px', inset && 'ms-4')} />
)

/** For lists whose rows draw their own separators. */
export const SettingsListCard = (props: ComponentProps<typeof GlassCard>) => (
  <GlassCard {...props} style={{ borderRadius: GLASS_PANEL_RADIUS }} />
)

export const RowValue = ({ children }: { children?: ReactNode }) =>
  children ? (
    <Text variant="muted" numberOfLines={1} className={IS_ANDROID ? 'text-sm' : 'text-base'}>
      {children}
    </Text>
  ) : null
