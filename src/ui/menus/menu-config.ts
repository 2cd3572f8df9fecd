/** The colour of an icon whose item has no effect. */
export const MUTED_ICON_TINT = { light: '#8E8E93', dark: '#98989D' }
export type IconTint = typeof MUTED_ICON_TINT

type IconRecord = { icon?: { iconType: 'SYSTEM'; iconValue: string; iconTint?: IconTint } }
export type MenuItem = IconRecord & {
  /** Reported when the item is chosen; unique within the menu. */
  actionKey: string
  actionTitle: string
  actionSubtitle?: string
  menuAttributes?: readonly ('destructive' | 'disabled')[]
  menuState?: 'on' | 'off'
}
export type MenuConfig = {
  menuTitle: string
  menuSubtitle?: string
  menuItems: readonly (MenuItem | NestedMenu)[]
}
export type NestedMenu = MenuConfig &
  IconRecord & {
    type: 'menu'
    /** "displayInline" shows the items as a group, not as a submenu. */
    menuOptions?: readonly 'displayInline'[]
  }

/** Returns the properties that give a menu item a symbol. */
export const systemIcon = (name: string, iconTint?: IconTint) => ({
  icon: { iconType: 'SYSTEM' as const, iconValue: name, ...(iconTint && { iconTint }) },
})
