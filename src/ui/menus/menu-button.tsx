import type { ReactElement } from 'react'
import { DropdownMenu } from './dropdown-menu.tsx'
import type { MenuConfig, MenuItem, NestedMenu } from './menu-config.ts'

type Props = { menuConfig: MenuConfig; onPressMenuItem: (actionKey: string) => void }

export const MenuContent = ({ menuConfig, onPressMenuItem }: Props) => (
  <DropdownMenu.Content>
    <Heading {...menuConfig} />
    {menuConfig.items.map((entry, index) => (
      <Entry key={keyOf(entry, index)} entry={entry} onPress={onPressMenuItem} />
    ))}
  </DropdownMenu.Content>
)

/** Wraps a control that opens the configured menu. */
export const AndroidMenuButton = ({ children, ...menu }: Props & { children: ReactElement }) => (
  <DropdownMenu.Root>
    <DropdownMenu.Trigger>{children}</DropdownMenu.Trigger>
    <MenuContent {...menu} />
  </DropdownMenu.Root>
)

const keyOf = (entry: MenuItem | NestedMenu, index: number) =>
  'actionKey' in entry ? entry.actionKey : `menu ${index}`

const Heading = ({ title, subtitle }: MenuConfig) => (
  <>
    {!!title && <DropdownMenu.Label>{title}</DropdownMenu.Label>}
    {!!subtitle && <DropdownMenu.Label>{subtitle}</DropdownMenu.Label>}
  </>
)

function Entry({ entry, onPress }: { entry: MenuItem | NestedMenu; onPress: (actionKey: string) => void }) {
  const { title, subtitle, icon } = entry
  const isItem = 'actionKey' in entry
  const words = [
    <DropdownMenu.ItemTitle key="title">{title}</DropdownMenu.ItemTitle>,
    !!subtitle && <DropdownMenu.ItemSubtitle key="subtitle">{subtitle}</DropdownMenu.ItemSubtitle>,
    !!icon && <DropdownMenu.ItemIcon key="icon" ios={{ name: icon }} muted={isItem && entry.muted} />,
  ]
  if (isItem) {
    const { actionKey, checked, disabled, destructive } = entry
    const choose = () => onPress(actionKey)
    return checked === undefined ? (
      <DropdownMenu.Item destructive={destructive} disabled={disabled} onSelect={choose}>
        {words}
      </DropdownMenu.Item>
    ) : (
      <DropdownMenu.CheckboxItem value={checked ? 'on' : 'off'} disabled={disabled} onValueChange={choose}>
        {words}
      </DropdownMenu.CheckboxItem>
    )
  }
  const entries = entry.items.map((inner, index) => (
    <Entry key={keyOf(inner, index)} entry={inner} onPress={onPress} />
  ))
  return entry.inline ? (
    <DropdownMenu.Group>
      <Heading {...entry} />
      {entries}
    </DropdownMenu.Group>
  ) : (
    <DropdownMenu.Sub>
      <DropdownMenu.SubTrigger>{words}</DropdownMenu.SubTrigger>
      <DropdownMenu.SubContent>{entries}</DropdownMenu.SubContent>
    </DropdownMenu.Sub>
  )
}
