export type MenuItem = {
  /** Reported when the item is chosen; unique within the menu. */
  actionKey: string
  title: string
  subtitle?: string
  icon?: string
  /** Shows the icon in grey, because the item would have no effect. */
  muted?: boolean
  destructive?: boolean
  disabled?: boolean
  /** Given for an item that can be switched on and off, and for one of several choices. */
  checked?: boolean
}
export type MenuConfig = {
  title?: string
  subtitle?: string
  items: readonly (MenuItem | NestedMenu)[]
}
/** A submenu, or with `inline` a group of items. */
export type NestedMenu = MenuConfig & { icon?: string; inline?: boolean }
