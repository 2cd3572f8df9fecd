import type { ReactElement } from 'react'
import type { DropdownMenu } from '#app/ui/menus/dropdown-menu.tsx'
import {
  type MenuConfig,
  type MenuItem,
  MUTED_ICON_TINT,
  type NestedMenu,
} from '#app/ui/menus/menu-config.ts'
import type { BookMenuIcon, BookMenuItem, BookMenuModel } from './menu-types.ts'

type MenuKit = Pick<
  typeof DropdownMenu,
  | 'Group'
  | 'Item'
  | 'CheckboxItem'
  | 'ItemTitle'
  | 'ItemSubtitle'
  | 'ItemIcon'
  | 'Sub'
  | 'SubTrigger'
  | 'SubContent'
>
type RunAction = (actionKey: string) => void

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

const toMenuItemIcon = ({ sfSymbol, tint }: BookMenuIcon) => ({
  name: sfSymbol,
  ...(tint && { hierarchicalColor: MUTED_ICON_TINT }),
})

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

/** The content of a dropdown or context menu. */
export function renderBookMenu(Kit: MenuKit, model: BookMenuModel, runAction: RunAction): ReactElement[] {
  const renderIcon = (icon?: BookMenuIcon) => icon && <Kit.ItemIcon key="icon" ios={toMenuItemIcon(icon)} />
  function renderItem({
    actionKey,
    title,
    subtitle,
    icon,
    isDestructive,
    isDisabled,
    isChecked,
  }: BookMenuItem) {
    const run = () => runAction(actionKey)
    const content = [
      <Kit.ItemTitle key="title">{title}</Kit.ItemTitle>,
      !!subtitle && <Kit.ItemSubtitle key="subtitle">{subtitle}</Kit.ItemSubtitle>,
      renderIcon(icon),
    ]
    return isChecked === undefined ? (
      <Kit.Item key={actionKey} destructive={isDestructive} disabled={isDisabled} onSelect={run}>
        {content}
      </Kit.Item>
    ) : (
      <Kit.CheckboxItem
        key={actionKey}
        value={isChecked ? 'on' : 'off'}
        disabled={isDisabled}
        onValueChange={run}
      >
        {content}
      </Kit.CheckboxItem>
    )
  }
  return model.sections.map(({ key, nodes }) => (
    <Kit.Group key={key}>
      {nodes.map((node) =>
        node.kind === 'item' ? (
          renderItem(node.item)
        ) : (
          <Kit.Sub key={node.key}>
            <Kit.SubTrigger key={`${node.key}-trigger`}>
              <Kit.ItemTitle>{node.title}</Kit.ItemTitle>
              {renderIcon(node.icon)}
            </Kit.SubTrigger>
            <Kit.SubContent>{node.items.map(renderItem)}</Kit.SubContent>
          </Kit.Sub>
        ),
      )}
    </Kit.Group>
  ))
}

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

/** The menu in the header of a book's page. */
export const buildBookDetailsContextMenuConfig = ({ sections }: BookMenuModel): MenuConfig => ({
  menuTitle: 'Book actions',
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
