import { EllipsisMenu } from './ellipsis-menu.tsx'
import type { MenuItem } from './menu-config.ts'

export type MenuAction = Omit<MenuItem, 'actionKey'> & { run: () => unknown }

/** Returns the properties of a menu button that offers the given actions. */
export function actionMenu(candidates: readonly (MenuAction | false)[], title?: string) {
  const actions = candidates.filter((action) => action !== false)
  return {
    menuConfig: { title, items: actions.map((action, index) => ({ ...action, actionKey: String(index) })) },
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
  return menuConfig.items.length ? (
    <EllipsisMenu accessibilityLabel={label} menuConfig={menuConfig} onPress={onPressMenuItem} />
  ) : null
}
