import { type ReactNode, useEffect, useMemo, useState } from 'react'
import { View } from 'react-native'
import {
  noteSettingsQuery,
  noteSettingsResultOpened,
  settleSettingsSearch,
} from '#app/core/reporting/usage.ts'
import { useImportFromDevice } from '#app/features/import/use-import-from-device.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { useSettingsAvailability } from '#app/features/settings/availability.ts'
import type { SettingsRegistryEntry } from '#app/features/settings/registry.ts'
import { LinkRow, SwitchRow } from '#app/features/settings/rows.tsx'
import { searchSettings, settingsBreadcrumb } from '#app/features/settings/search.ts'
import { useAdvancedSettings } from '#app/features/settings/tiers.ts'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { useListServersQuery } from '#app/features/sources/server-endpoints.ts'
import { CAN_PICK_FOLDERS } from '#app/platform/system.ts'
import { useOffersLecternCloud } from '#app/services/lectern-cloud/ui-state.ts'
import { PageSearchField } from '#app/ui/controls/page-search.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { DropdownMenu } from '#app/ui/menus/dropdown-menu.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { RowValue } from '#app/ui/settings/sections.tsx'
import { Text } from '#app/ui/text/text.tsx'
import {
  BrowseHiddenTabsSection,
  lecternCloudRoute,
  LecternCloudSourceRow,
  SyncStatusSection,
} from './index-sections.tsx'
import { countLabel } from './labels.ts'

const IMPORT_TITLE = 'Import from this Device'
const PAGES = [
  { title: 'Books, Lists & Downloads', icon: 'books.vertical', href: 'settings/books-lists-downloads' },
  { title: 'Reading & Listening', icon: 'book', href: 'settings/reading-listening' },
  { title: 'Appearance', icon: 'paintpalette', href: 'settings/appearance' },
  { title: 'Sync & Notifications', icon: 'arrow.triangle.2.circlepath', href: 'settings/sync-notifications' },
  { title: 'Help & Account', icon: 'person.crop.circle', href: 'settings/help-account' },
]

export function Settings() {
  const [searchText, setSearchText] = useState('')
  const query = searchText.trim()
  const availability = useSettingsAvailability()
  const results = useMemo(() => searchSettings(query, availability), [query, availability])
  useEffect(() => noteSettingsQuery(query, results.length), [query, results.length])
  useEffect(() => settleSettingsSearch, [])
  return (
    <SettingsScreen androidLargeTitle="Settings" keyboardShouldPersistTaps="handled">
      <PageSearchField
        placeholder="Search"
        value={searchText}
        onChangeText={setSearchText}
        className="mb-4"
      />
      {query ? <SettingsSearchResults query={query} results={results} /> : <SettingsIndex />}
    </SettingsScreen>
  )
}

function SettingsIndex() {
  const { tabPush } = useTabRouter()
  const { preferences, update } = useSettings()
  const { devQa } = useSettingsAvailability()
  const { data: servers } = useListServersQuery()
  const serverCount = servers?.filter(({ provider }) => provider !== 'lectern_cloud').length
  return (
    <>
      <SyncStatusSection />
      <ListSection>
        <LecternCloudSourceRow />
      </ListSection>
      <BrowseHiddenTabsSection />
      <ListSection header="Sources">
        <ListRow
          title="Servers & Sources"
          icon="server.rack"
          chevron
          trailing={serverCount !== undefined && <RowValue>{countLabel(serverCount, 'server')}</RowValue>}
          onPress={() => tabPush('servers')}
        />
        <ImportFromDeviceRow />
      </ListSection>
      <ListSection>
        {PAGES.map((page) => (
          <LinkRow key={page.href} {...page} />
        ))}
      </ListSection>
      {devQa && (
        <ListSection>
          <LinkRow title="Dev and QA builds only" icon="wrench.and.screwdriver" href="settings/dev-qa" />
        </ListSection>
      )}
      <ListSection footer="Shows every advanced setting on each settings page, like Home layout, Line height and Diagnostics.">
        <SwitchRow
          title="Show advanced settings"
          icon="slider.horizontal.3"
          testID="settings-show-advanced"
          value={preferences.showAdvancedSettings}
          onValueChange={(value) => update({ name: 'showAdvancedSettings', value })}
        />
      </ListSection>
    </>
  )
}

/** Where folders can't be imported, the row opens the file picker directly. */
function ImportFromDeviceRow({
  subtitle,
  onChosen,
}: {
  subtitle?: string
  onChosen?: () => void
}): ReactNode {
  const { importFile, importFolder } = useImportFromDevice()
  const row = { title: IMPORT_TITLE, subtitle, icon: 'square.and.arrow.down', chevron: false }
  const choose = (start: () => unknown) => () => {
    onChosen?.()
    void start()
  }
  if (!CAN_PICK_FOLDERS) return <ListRow {...row} onPress={choose(importFile)} />
  return (
    <DropdownMenu.Root
      __unsafeIosProps={{
        accessibilityLabel: IMPORT_TITLE,
        accessibilityHint: 'Shows the choices: an ebook or audiobook file, or a multi-file audiobook',
        testID: 'settings-import-from-device-menu',
      }}
    >
      <DropdownMenu.Trigger>
        <ListRow {...row} />
      </DropdownMenu.Trigger>
      <DropdownMenu.Content>
        <DropdownMenu.Item onSelect={choose(importFile)}>
          <DropdownMenu.ItemTitle>Ebook or Audiobook File</DropdownMenu.ItemTitle>
          <DropdownMenu.ItemIcon ios={{ name: 'doc.text' }} />
        </DropdownMenu.Item>
        <DropdownMenu.Item onSelect={choose(importFolder)}>
          <DropdownMenu.ItemTitle>Multi-File Audiobook</DropdownMenu.ItemTitle>
          <DropdownMenu.ItemIcon ios={{ name: 'folder' }} />
        </DropdownMenu.Item>
      </DropdownMenu.Content>
    </DropdownMenu.Root>
  )
}

function SettingsSearchResults({ query, results }: { query: string; results: SettingsRegistryEntry[] }) {
  const { router, tabPush } = useTabRouter()
  const { update } = useSettings()
  const { showAdvanced } = useAdvancedSettings()
  const offersCloud = useOffersLecternCloud()
  function open({ id, advanced, route = lecternCloudRoute(offersCloud) }: SettingsRegistryEntry) {
    noteSettingsResultOpened(id)
    if (advanced && !showAdvanced) void update({ name: 'showAdvancedSettings', value: true })
    if (route.startsWith('/')) router.push(route)
    else tabPush(route)
  }
  if (!results.length) return <NoSearchResults query={query} />
  return (
    <ListSection testID="settings-search-results">
      {results.map((entry) =>
        entry.action === 'importFromDevice' ? (
          <ImportFromDeviceRow
            key={entry.id}
            subtitle={settingsBreadcrumb(entry)}
            onChosen={() => noteSettingsResultOpened(entry.id)}
          />
        ) : (
          <ListRow
            key={entry.id}
            title={entry.title}
            subtitle={settingsBreadcrumb(entry)}
            icon={entry.icon}
            onPress={() => open(entry)}
          />
        ),
      )}
    </ListSection>
  )
}

const NoSearchResults = ({ query }: { query: string }) => (
  <View className="items-center gap-2 px-6 py-16">
    <Icon name="magnifyingglass" size={44} className="text-muted-foreground" />
    <Text role="heading" className="text-center text-xl font-semibold">{`No Results for “${query}”`}</Text>
    <Text variant="muted" className="text-center">
      Check the spelling or try a new search.
    </Text>
  </View>
)
