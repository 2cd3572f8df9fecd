import {
  useListAllLinkSuggestionsQuery,
  useListIgnoredPairsQuery,
  useListLinkedGroupsQuery,
  useRunAutoLinkMutation,
} from '#app/features/linking/endpoints.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { SwitchRow } from '#app/features/settings/rows.tsx'
import { useAdvancedSettings } from '#app/features/settings/tiers.ts'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { RowValue } from '#app/ui/settings/sections.tsx'

export function LinkedBooksSettings() {
  const { preferences, update } = useSettings()
  const { data: groups } = useListLinkedGroupsQuery()
  const { data: suggestions, isFetching } = useListAllLinkSuggestionsQuery()
  const { data: ignored } = useListIgnoredPairsQuery()
  const [runAutoLink, { isLoading }] = useRunAutoLinkMutation()
  const { shows } = useAdvancedSettings()
  const { tabPush } = useTabRouter()
  const busy = isLoading || isFetching

  const switchRow = (title: string, icon: string, name: 'autoLinkBooks' | 'askBeforeUnlinking') => (
    <SwitchRow
      title={title}
      icon={icon}
      value={preferences[name]}
      onValueChange={(value) => update({ name, value })}
    />
  )
  const listRow = (
    title: string,
    subtitle: string,
    icon: string,
    page: string,
    items: readonly unknown[] | undefined,
  ) => (
    <ListRow
      title={title}
      subtitle={subtitle}
      icon={icon}
      chevron
      trailing={<RowValue>{items?.length.toLocaleString() ?? '…'}</RowValue>}
      onPress={() => tabPush(`settings/${page}`)}
    />
  )
  return (
    <SettingsScreen>
      <ListSection
        header="Across sources"
        footer="When the same book is on more than one source, show it once, with each source listed on its page. On, matching runs after every sync: a shared ISBN or ASIN, or identical files, links by itself; anything less certain waits as a suggestion. Off shows every source's copy as its own entry and stops combining automatically; links you made by hand stay."
      >
        {switchRow('Combine Versions', 'link', 'autoLinkBooks')}
      </ListSection>
      <ListSection
        header="Unlinking"
        footer="Ask before a version is unlinked from a book. Choosing Unlink and Don't Remind Me in that question turns this off."
      >
        {switchRow('Ask Before Unlinking', 'questionmark.circle', 'askBeforeUnlinking')}
      </ListSection>
      <ListSection header="Manage">
        {listRow('Suggestions', 'Books that may be the same', 'sparkles', 'linked-suggestions', suggestions)}
        {listRow('Linked Books', 'Shown once, with every source', 'books.vertical', 'linked-groups', groups)}
        {shows('linked.ignoredPairs') &&
          listRow('Ignored Pairs', 'Kept apart on purpose', 'nosign', 'linked-ignored', ignored)}
      </ListSection>
      {shows('linked.findSuggestionsNow') && (
        <ListSection
          header="Matching"
          footer="Runs the same pass a sync does: certain matches link, the rest become suggestions."
        >
          <ListRow
            title={busy ? 'Looking…' : 'Find Suggestions Now'}
            icon="magnifyingglass"
            chevron={false}
            disabled={busy}
            onPress={() => void runAutoLink()}
          />
        </ListSection>
      )}
    </SettingsScreen>
  )
}
