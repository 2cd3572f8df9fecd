import {
  useCreateUniverseMutation,
  useListUniversesQuery,
  useSetSeriesUniverseMutation,
} from '#app/features/deep-view/series/endpoints.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { showTextPrompt } from '#app/platform/display/dialogs.ts'
import { BookDetailsHeaderMenu } from '#app/routes/book/frame.tsx'
import { type MenuItem, systemIcon } from '#app/ui/menus/menu-config.ts'

const PICK = 'universe:pick:'

/** The header menu that puts a series into a universe. */
export function SeriesStoryMenu({ seriesKey }: { seriesKey: string }) {
  const { data: universes = [] } = useListUniversesQuery()
  const [setUniverse] = useSetSeriesUniverseMutation()
  const [createUniverse] = useCreateUniverseMutation()
  const { tabPush } = useTabRouter()
  const current = universes.find(({ seriesKeys }) => seriesKeys.includes(seriesKey))

  async function create() {
    const name = await showTextPrompt({
      title: 'New Universe',
      message: 'A universe groups series that share a world, such as Middle-earth.',
      confirm: 'Create',
    })
    if (name?.trim()) await createUniverse({ name, seriesKey })
  }
  function run(key: string) {
    if (key === 'universe:new') return void create()
    if (key === 'universe:open' && current)
      return tabPush(`universe/${current.uuid}?name=${encodeURIComponent(current.name)}`)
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
      ? [
          { actionKey: 'universe:open', actionTitle: 'Open Universe', ...systemIcon('arrow.right') },
          { actionKey: 'universe:leave', actionTitle: 'Remove from Universe', ...systemIcon('minus.circle') },
        ]
      : []),
  ]
  return (
    <BookDetailsHeaderMenu
      menuConfig={{
        menuTitle: '',
        menuItems: [{ type: 'menu', menuTitle: 'Universe', ...systemIcon('square.stack.3d.up'), menuItems }],
      }}
      onPressMenuItem={run}
    />
  )
}
