import { type MenuConfig, systemIcon } from '#app/ui/menus/menu-config.ts'

type Action = { title: string; icon: string; run: () => unknown; disabled?: boolean; destructive?: boolean }

/** A menu of the actions that apply, and the function that runs a chosen one. */
export function actionMenu(candidates: readonly (Action | false)[]) {
  const actions = candidates.filter((action) => action !== false)
  const menuConfig: MenuConfig = {
    menuTitle: '',
    menuItems: actions.map((action, index) => ({
      actionKey: String(index),
      actionTitle: action.title,
      menuAttributes: (['disabled', 'destructive'] as const).filter((attribute) => action[attribute]),
      ...systemIcon(action.icon),
    })),
  }
  return { menuConfig, run: (key: string) => void actions[Number(key)]?.run() }
}
