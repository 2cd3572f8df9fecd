import { MenuContent } from '#app/ui/menus/menu-button.tsx'
import {
  type MenuConfig,
  type MenuItem,
  MUTED_ICON_TINT,
  type NestedMenu,
  systemIcon,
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

const toMenuConfigIcon = (icon: BookMenuIcon | undefined) =>
  icon && systemIcon(icon.sfSymbol, icon.tint && MUTED_ICON_TINT)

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

const bookMenuConfig = ({ sections }: BookMenuModel, menuTitle = ''): MenuConfig => ({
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

/** The menu in the header of a book's page. */
export const buildBookDetailsContextMenuConfig = (model: BookMenuModel): MenuConfig =>
  bookMenuConfig(model, 'Book actions')

/** The content of a dropdown or context menu. */
export const renderBookMenu = (model: BookMenuModel, runAction: (actionKey: string) => void, title = '') => (
  <MenuContent menuConfig={bookMenuConfig(model, title)} onPressMenuItem={runAction} />
)
