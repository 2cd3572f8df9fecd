import {
  useCreateUniverseMutation,
  useListUniversesQuery,
  useSetSeriesUniverseMutation,
} from '#app/features/deep-view/series/endpoints.ts'
import type { SeriesLectern } from '#app/features/deep-view/series/story.ts'
import { showTextPrompt } from '#app/platform/display/dialogs.ts'
import { BookDetailsHeaderMenu } from '#app/routes/book/frame.tsx'
import { type MenuItem, type NestedMenu, systemIcon } from '#app/ui/menus/menu-config.ts'

const PICK = 'universe:pick:'

type Props = { story: SeriesLectern; showSpoilers: boolean; onToggleSpoilers: () => void }

/** The header menu that lifts the spoiler limit and puts the series into a universe. */
export function SeriesStoryMenu({
  story: { key: seriesKey, universe: current },
  showSpoilers,
  onToggleSpoilers,
}: Props) {
  const { data: universes = [] } = useListUniversesQuery()
  const [setUniverse] = useSetSeriesUniverseMutation()
  const [createUniverse] = useCreateUniverseMutation()

  async function create() {
    const name = await showTextPrompt({
      title: 'New Universe',
      message: 'A universe groups series that share a world, such as Middle-earth.',
      confirm: 'Create',
    })
    if (name?.trim()) await createUniverse({ name, seriesKey })
  }
  function run(key: string) {
    if (key === 'spoilers') return onToggleSpoilers()
    if (key === 'universe:new') return void create()
    const picked = key.startsWith(PICK) ? key.slice(PICK.length) : null
    void setUniverse({ seriesKey, universeUuid: picked === current?.uuid ? null : picked })
  }
  const menuItems: MenuItem[] = [
    ...universes.map(({ uuid, name }): MenuItem => ({
      actionKey: PICK + uuid,
      actionTitle: name,
      menuState: uuid === current?.uuid ? 'on' : 'off',
    })),
    { actionKey: 'universe:new', actionTitle: 'New Universe…', ...systemIcon('plus') },
    ...(current
      ? [{ actionKey: 'universe:leave', actionTitle: 'Remove from Universe', ...systemIcon('minus.circle') }]
      : []),
  ]
  const universeMenu: NestedMenu = {
    type: 'menu',
    menuTitle: 'Universe',
    ...systemIcon('square.stack.3d.up'),
    menuItems,
  }
  const spoilers: MenuItem = {
    actionKey: 'spoilers',
    actionTitle: 'Show Every Name',
    actionSubtitle: 'Characters and places from books you have not read',
    menuState: showSpoilers ? 'on' : 'off',
    ...systemIcon('eye.slash'),
  }
  return (
    <BookDetailsHeaderMenu
      menuConfig={{ menuTitle: '', menuItems: seriesKey ? [spoilers, universeMenu] : [spoilers] }}
      onPressMenuItem={run}
    />
  )
}
