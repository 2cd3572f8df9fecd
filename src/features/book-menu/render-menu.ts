import {
  type MenuConfig,
  type MenuItem,
  MUTED_ICON_TINT,
  type NestedMenu,
} from '#app/ui/menus/menu-config.ts'
import type { BookMenuIcon, BookMenuItem, BookMenuModel } from './menu-types.ts'

export function bookMenuTitle({
  title,
  authors,
}: {
  title: string
  authors: readonly { name: string }[]
}): string {
  const names = authors.map(({ name }) => name.trim()).filter(Boolean)
  return names.length ? `${title}\n${names.join(', ')}` : title
}

/** Returns the icon in the form of a menu configuration's item. */
const toMenuConfigIcon = (icon: BookMenuIcon | undefined): Pick<MenuItem, 'icon'> =>
  icon
    ? {
        icon: {
          iconType: 'SYSTEM',
          iconValue: icon.sfSymbol,
          ...(icon.tint && { iconTint: MUTED_ICON_TINT }),
        },
      }
    : {}

const toConfigItem = ({
  actionKey,
  title,
  subtitle,
  icon,
  isDisabled,
  isDestructive,
  isChecked,
}: BookMenuItem): MenuItem => ({
  actionKey,
  actionTitle: title,
  ...(subtitle && { actionSubtitle: subtitle }),
  ...toMenuConfigIcon(icon),
  ...(isChecked !== undefined && { menuState: isChecked ? 'on' : 'off' }),
  ...((isDisabled || isDestructive) && { menuAttributes: [isDisabled ? 'disabled' : 'destructive'] }),
})

export const bookMenuConfig = ({ sections }: BookMenuModel, menuTitle = ''): MenuConfig => ({
  menuTitle,
  menuItems: sections.map(({ title = '', nodes }): NestedMenu => ({
    type: 'menu',
    menuTitle: title,
    menuOptions: ['displayInline'],
    menuItems: nodes.map((node) =>
      node.kind === 'item'
        ? toConfigItem(node.item)
        : {
            type: 'menu',
            menuTitle: node.title,
            ...toMenuConfigIcon(node.icon),
            menuItems: node.items.map(toConfigItem),
          },
    ),
  })),
})
