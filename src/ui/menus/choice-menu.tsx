import type { ReactNode } from 'react'
import { DropdownMenu } from './dropdown-menu.tsx'

/** Opens a menu of options, the current one checked, from the control that it wraps. */
export const ChoiceMenu = <Value,>({
  options,
  selected,
  onSelect,
  children,
}: {
  options: readonly { value: Value; label: string; subtitle?: string }[]
  selected: Value
  onSelect: (value: Value) => unknown
  children: ReactNode
}) => (
  <DropdownMenu.Root>
    <DropdownMenu.Trigger>{children}</DropdownMenu.Trigger>
    <DropdownMenu.Content>
      {options.map(({ value, label, subtitle }) => (
        <DropdownMenu.CheckboxItem
          key={label}
          value={value === selected ? 'on' : 'off'}
          onValueChange={() => value !== selected && onSelect(value)}
        >
          <DropdownMenu.ItemTitle>{label}</DropdownMenu.ItemTitle>
          {!!subtitle && <DropdownMenu.ItemSubtitle>{subtitle}</DropdownMenu.ItemSubtitle>}
        </DropdownMenu.CheckboxItem>
      ))}
    </DropdownMenu.Content>
  </DropdownMenu.Root>
)
