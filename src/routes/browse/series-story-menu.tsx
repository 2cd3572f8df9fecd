import {
  useCreateUniverseMutation,
  useListUniversesQuery,
  useSetSeriesUniverseMutation,
} from '#app/features/deep-view/series/endpoints.ts'
import type { SeriesLectern } from '#app/features/deep-view/series/story.ts'
import { showTextPrompt } from '#app/platform/display/dialogs.ts'
import { BookDetailsHeaderMenu } from '#app/routes/book/frame.tsx'
import type { MenuItem, NestedMenu } from '#app/ui/menus/menu-config.ts'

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
  const items: MenuItem[] = [
    ...universes.map(({ uuid, name }) => ({
      actionKey: PICK + uuid,
      title: name,
      checked: uuid === current?.uuid,
    })),
    { actionKey: 'universe:new', title: 'New Universe…', icon: 'plus' },
    ...(current
      ? [{ actionKey: 'universe:leave', title: 'Remove from Universe', icon: 'minus.circle' }]
      : []),
  ]
  const universeMenu: NestedMenu = {
    title: 'Universe',
    icon: 'square.stack.3d.up',
    items,
  }
  const spoilers: MenuItem = {
    actionKey: 'spoilers',
    title: 'Show Every Name',
    subtitle: 'Characters and places from books you have not read',
    checked: showSpoilers,
    icon: 'eye.slash',
  }
  return (
    <BookDetailsHeaderMenu
      menuConfig={{ items: seriesKey ? [spoilers, universeMenu] : [spoilers] }}
      onPressMenuItem={run}
    />
  )
}
