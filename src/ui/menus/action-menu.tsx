import { EllipsisMenu } from './ellipsis-menu.tsx'
import { type MenuItem, systemIcon } from './menu-config.ts'

export type MenuAction = {
  title: string
  subtitle?: string
  icon?: string
  disabled?: boolean
  destructive?: boolean
  /** Given for one of several choices. */
  checked?: boolean
  run: () => unknown
}

/** Returns the properties of a menu button that offers the given actions. */
export function actionMenu(candidates: readonly (MenuAction | false)[], menuTitle = '') {
  const actions = candidates.filter((action) => action !== false)
  const menuItems = actions.map(({ title, subtitle, icon, checked, ...action }, index): MenuItem => ({
    actionKey: String(index),
    actionTitle: title,
    actionSubtitle: subtitle,
    ...(icon && systemIcon(icon)),
    menuAttributes: (['disabled', 'destructive'] as const).filter((attribute) => action[attribute]),
    ...(checked !== undefined && { menuState: checked ? 'on' : 'off' }),
  }))
  return {
    menuConfig: { menuTitle, menuItems },
    onPressMenuItem: (key: string) => void actions[Number(key)]?.run(),
  }
}

/** The round "more" button with a menu of the given actions. Renders nothing without any. */
export function ActionMenu({
  label,
  title,
  actions,
}: {
  label: string
  title?: string
  actions: readonly (MenuAction | false)[]
}) {
  const { menuConfig, onPressMenuItem } = actionMenu(actions, title)
  return menuConfig.menuItems.length ? (
    <EllipsisMenu accessibilityLabel={label} menuConfig={menuConfig} onPress={onPressMenuItem} />
  ) : null
}
