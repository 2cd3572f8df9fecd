import { without } from 'es-toolkit/array'
import { logger } from '#app/core/logging/logger.ts'
import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { useListListsQuery, useUpdateListMutation } from '#app/features/library/list-endpoints.ts'
import { RadioRow, ReorderableSwitch, SaveFailedSection } from '#app/features/settings/rows.tsx'
import { useSettings, useStorePreference } from '#app/features/settings/use-settings.ts'
import {
  HOME_SHELF_LABELS,
  type HomeShelfKey,
  isHomeShelfKey,
  listShelfKey,
  listsOnHome,
  parseListShelfKey,
  resolveShelfOrder,
} from '#app/features/shelves/shelf-order.ts'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { ReorderableList } from '#app/ui/lists/reorderable-list.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { useUnavailableShelves } from './use-unavailable-shelves.ts'

const presets = [
  { shelfLayout: 'classic', title: 'Classic', subtitle: 'On device, currently reading, next up, unread' },
  {
    shelfLayout: 'activity-first',
    title: 'Activity first',
    subtitle: 'Prioritize currently reading and next up',
  },
] as const

const subtitles: Record<HomeShelfKey, string> = {
  'on-device': 'Books and audio already downloaded',
  'currently-reading': 'Books with active progress',
  'next-up': 'Likely next in a series',
  'your-series': 'Where you left off in each series',
  completed: "Books you've finished",
  'recently-added': 'Newest additions from your sources',
  'new-episodes': "Podcasts with an episode you haven't heard",
  serials: "Patreon and Royal Road, the ones you're reading first",
  podcasts: 'Every show, newest episode first',
}

export function HomeShelfOrderSettings() {
  const { preferences, loaded } = useSettings()
  const lists = listsOnHome(useListListsQuery().data)
  const unavailable = useUnavailableShelves()
  const [store, saveFailed] = useStorePreference('Home shelf')
  const [updateList] = useUpdateListMutation()
  if (!loaded) return null

  const { home } = preferences
  const { shelfOrder = [], hiddenSystemShelves: hidden = [], ...withoutOwnOrder } = home
  const listNames = new Map(lists.map(({ uuid, name }) => [listShelfKey(uuid), name]))
  const leftOut = preferences.podcasts.enabled ? unavailable : [...unavailable, 'new-episodes', 'podcasts']
  const keys = resolveShelfOrder(home, [...listNames.keys()]).filter((key) => !leftOut.includes(key))
  const chosenPreset = shelfOrder.length || hidden.length ? null : home.shelfLayout

  const save = (value: GlobalPreferences['home']) => store({ name: 'home', value })
  async function setShown(key: string, shown: boolean) {
    const uuid = parseListShelfKey(key)
    if (!uuid) return save({ ...home, hiddenSystemShelves: shown ? without(hidden, key) : [...hidden, key] })
    const { error } = await updateList({ uuid, patch: { showOnHome: shown } })
    if (error) logger.error('Failed to toggle list on Home', error)
  }
  const titleOf = (key: string) =>
    (isHomeShelfKey(key) ? HOME_SHELF_LABELS[key] : listNames.get(key)) ?? 'List'
  const renderShelf = (key: string) => (
    <ReorderableSwitch
      title={titleOf(key)}
      subtitle={isHomeShelfKey(key) ? subtitles[key] : 'List'}
      value={!hidden.includes(key)}
      onValueChange={(shown) => void setShown(key, shown)}
    />
  )

  return (
    <SettingsScreen>
      <ListSection header="Layout preset">
        {presets.map(({ shelfLayout, ...texts }) => (
          <RadioRow
            key={shelfLayout}
            {...texts}
            checked={shelfLayout === chosenPreset}
            allowMultilineSubtitle
            onPress={() => void save({ ...withoutOwnOrder, shelfLayout })}
          />
        ))}
      </ListSection>
      <ListSection
        header="Shelves"
        footer="Drag to reorder. Toggle a shelf off to hide it from Home. Your lists (including To Be Read) appear here too. Turn a list on from its own settings to add it."
      >
        <ReorderableList
          items={keys}
          keyOf={(key) => key}
          labelOf={titleOf}
          renderItem={renderShelf}
          onReorder={(order) => void save({ ...home, shelfOrder: order })}
        />
      </ListSection>
      {saveFailed && <SaveFailedSection header="Sync status" title="Could not save shelf order right now" />}
    </SettingsScreen>
  )
}
