import type { ReactNode } from 'react'
import { View } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { DropdownMenu } from './dropdown-menu.tsx'

/** The chosen value, at the end of a row that opens a menu. */
export const ChoiceLabel = ({ text }: { text: string }) => (
  <View className="flex-row items-center gap-1">
    <Text numberOfLines={1} className="text-muted-foreground shrink text-sm">
      {text}
    </Text>
    <Icon name="chevron.up.chevron.down" size={16} className="text-muted-foreground" />
  </View>
)

type Options<Value> = {
  options: readonly { value: Value; label: string; subtitle?: string }[]
  selected: Value | undefined
  onSelect: (value: Value) => unknown
}

/** Items of a menu, of which the current one is checked. */
export const MenuOptions = <Value,>({ options, selected, onSelect }: Options<Value>) =>
  options.map(({ value, label, subtitle }, index) => (
    <DropdownMenu.CheckboxItem
      key={index}
      value={value === selected ? 'on' : 'off'}
      onValueChange={() => value !== selected && onSelect(value)}
    >
      <DropdownMenu.ItemTitle>{label}</DropdownMenu.ItemTitle>
      {!!subtitle && <DropdownMenu.ItemSubtitle>{subtitle}</DropdownMenu.ItemSubtitle>}
    </DropdownMenu.CheckboxItem>
  ))

/** Wraps a control that opens a menu of options. With a label, screen readers say it in place of the control's texts. */
export const ChoiceMenu = <Value,>({
  accessibilityLabel,
  children,
  ...options
}: Options<Value> & { accessibilityLabel?: string; children: ReactNode }) => (
  <DropdownMenu.Root __unsafeIosProps={accessibilityLabel ? { accessibilityLabel } : undefined}>
    <DropdownMenu.Trigger>{children}</DropdownMenu.Trigger>
    <DropdownMenu.Content>
      <MenuOptions {...options} />
    </DropdownMenu.Content>
  </DropdownMenu.Root>
)

/** An item that Android marks while it is the current choice. Elsewhere the current item has another icon. */
export const MenuChoice = ({
  chosen = false,
  onSelect,
  children,
}: {
  chosen?: boolean
  onSelect: () => void
  children: ReactNode
}) =>
  IS_ANDROID && chosen ? (
    <DropdownMenu.CheckboxItem value="on" onValueChange={onSelect}>
      {children}
    </DropdownMenu.CheckboxItem>
  ) : (
    <DropdownMenu.Item onSelect={onSelect}>{children}</DropdownMenu.Item>
  )
