/*
 * Turns a `MenuConfig` into the parts of `DropdownMenu`. `MenuContent` draws the headings and an
 * `Entry` for each item, and `Entry` calls itself for the items of nested menus. A choice at any
 * depth therefore reaches the same `onPressMenuItem` with its `actionKey`. `MenuContent` needs a
 * menu root around it, which `AndroidMenuButton` supplies.
 */
import type { ReactElement } from 'react'
import { DropdownMenu } from './dropdown-menu.tsx'
import type { MenuConfig, MenuItem, NestedMenu } from './menu-config.ts'

type Props = { menuConfig: MenuConfig; onPressMenuItem: (actionKey: string) => void }

export const MenuContent = ({ menuConfig, onPressMenuItem }: Props) => (
  <DropdownMenu.Content>
    <Heading {...menuConfig} />
    {menuConfig.menuItems.map((entry, index) => (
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

/**
 * A nested menu has no `actionKey`, so its index serves: the one at index 2 gets "menu 2". Its
 * open state thus belongs to the position, not to the content.
 */
const keyOf = (entry: MenuItem | NestedMenu, index: number) =>
  'actionKey' in entry ? entry.actionKey : `menu ${index}`

const Heading = ({ menuTitle, menuSubtitle }: MenuConfig) => (
  <>
    {!!menuTitle && <DropdownMenu.Label>{menuTitle}</DropdownMenu.Label>}
    {!!menuSubtitle && <DropdownMenu.Label>{menuSubtitle}</DropdownMenu.Label>}
  </>
)

function Entry({ entry, onPress }: { entry: MenuItem | NestedMenu; onPress: (actionKey: string) => void }) {
  const icon = entry.icon && (
    <DropdownMenu.ItemIcon
      key="icon"
      ios={{ name: entry.icon.iconValue, hierarchicalColor: entry.icon.iconTint }}
    />
  )
  if (!('menuItems' in entry)) {
    const { actionKey, actionTitle, actionSubtitle, menuAttributes, menuState } = entry
    // An array, so each part needs a key. `Row` flattens it, drops a missing subtitle and picks
    // out the icon, which must stay a direct element for that.
    const words = [
      <DropdownMenu.ItemTitle key="title">{actionTitle}</DropdownMenu.ItemTitle>,
      !!actionSubtitle && (
        <DropdownMenu.ItemSubtitle key="subtitle">{actionSubtitle}</DropdownMenu.ItemSubtitle>
      ),
      icon,
    ]
    const disabled = menuAttributes?.includes('disabled')
    // Both 'on' and 'off' are truthy, so either makes a checkbox. The next value isn't passed on;
    // the receiver of the key works it out.
    return menuState ? (
      <DropdownMenu.CheckboxItem
        value={menuState}
        disabled={disabled}
        onValueChange={() => onPress(actionKey)}
      >
        {words}
      </DropdownMenu.CheckboxItem>
    ) : (
      <DropdownMenu.Item
        destructive={menuAttributes?.includes('destructive')}
        disabled={disabled}
        onSelect={() => onPress(actionKey)}
      >
        {words}
      </DropdownMenu.Item>
    )
  }
  const entries = entry.menuItems.map((inner, index) => (
    <Entry key={keyOf(inner, index)} entry={inner} onPress={onPress} />
  ))
  // An inline menu shows its titles as labels above the items, while a submenu shows them in the
  // row that opens it.
  return entry.menuOptions?.includes('displayInline') ? (
    <DropdownMenu.Group>
      <Heading {...entry} />
      {entries}
    </DropdownMenu.Group>
  ) : (
    <DropdownMenu.Sub>
      <DropdownMenu.SubTrigger>
        <DropdownMenu.ItemTitle>{entry.menuTitle}</DropdownMenu.ItemTitle>
        {!!entry.menuSubtitle && <DropdownMenu.ItemSubtitle>{entry.menuSubtitle}</DropdownMenu.ItemSubtitle>}
        {icon}
      </DropdownMenu.SubTrigger>
      <DropdownMenu.SubContent>{entries}</DropdownMenu.SubContent>
    </DropdownMenu.Sub>
  )
}
