import { View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { resolveVisibleTabs, type TabName } from '#app/core/preferences/tab-model.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { AndroidSearchField } from '#app/ui/controls/search-field.tsx'
import { AndroidHeaderIconButton } from '#app/ui/layout/header-icon-button.tsx'
import type { HeaderAction } from '#app/ui/layout/screen-header.tsx'
import { useHomeSearchDispatch, useHomeSearchInput } from './search.tsx'
import { useTabRouter } from './tab-router.ts'

/** Opaque headers, in the colour of the page. */
export const HEADER_IS_GLASS = false

/** Buttons that a header has in addition to those of every tab. */
export type HeaderRightOptions = { patreon?: boolean; royalRoad?: boolean; addBooks?: boolean }

export type HeaderActionItem = Omit<HeaderAction, 'icon'> & {
  type: 'button'
  accessibilityLabel: string
  icon: { type: 'sfSymbol'; name: string }
  sharesBackground: false
}
type Item = {
  label: string
  spoken?: string
  icon: string
  hint: string
  /** Without a path, the button asks for a story to follow. */
  path?: string
}

const patreon = { label: 'Patreon', icon: 'heart', hint: 'Browse Patreon creators', path: 'patreon-login' }
const followStory = {
  label: 'Follow a Story',
  spoken: 'Follow a Royal Road story',
  icon: 'plus',
  hint: 'Paste a Royal Road story link',
}
const addBooks = {
  label: 'Add Books',
  icon: 'plus',
  hint: 'Browse a catalog or import a file',
  path: 'add-books',
}
const settings = { label: 'Settings', icon: 'gearshape', hint: 'Opens app settings', path: 'settings' }
const trailing = {
  downloads: {
    label: 'Downloads',
    icon: 'arrow.down.circle',
    hint: 'Manage downloaded books',
    path: 'settings/downloads',
  },
  servers: {
    label: 'Servers',
    icon: 'externaldrive.connected.to.line.below',
    hint: 'Manage connected servers',
    path: 'servers',
  },
}

/** Returns the buttons of a tab's header. */
export function headerItems(
  options: HeaderRightOptions,
  tab: TabName,
  visible: readonly TabName[],
  chosen: keyof typeof trailing = 'downloads',
): Item[] {
  const adds = tab === 'library' || (tab === 'home' && !visible.includes('library'))
  return [
    ...(options.patreon ? [patreon] : []),
    ...(options.royalRoad ? [followStory] : []),
    ...(options.addBooks && adds ? [addBooks] : []),
    ...(tab === 'settings' ? [] : [visible.includes('settings') ? trailing[chosen] : settings]),
  ]
}

/** Returns a function, because a native header requests its buttons whenever it is drawn. */
export function useHeaderRightItems(options: HeaderRightOptions, onFollowStory?: () => unknown) {
  const { tab, tabPush } = useTabRouter()
  const { data: preferences } = useGetGlobalPreferencesQuery()
  const offered = {
    ...options,
    patreon: options.patreon && preferences?.showPatreonMockup,
    royalRoad: options.royalRoad && preferences?.showRoyalRoad,
  }
  const shown = headerItems(
    offered,
    tab,
    resolveVisibleTabs(preferences?.tabs),
    preferences?.tabs.headerRightAction,
  )
  return (): HeaderActionItem[] =>
    shown.map(({ label, spoken = label, icon, hint, path }) => ({
      type: 'button',
      label,
      icon: { type: 'sfSymbol', name: icon },
      sharesBackground: false,
      accessibilityLabel: spoken,
      accessibilityHint: hint,
      onPress: () => (path ? tabPush(path) : void onFollowStory?.()),
    }))
}

export const AndroidHeaderActions = ({ items }: { items: HeaderActionItem[] }) =>
  items.length > 0 && (
    <View className="flex-row">
      {items.map(({ label, icon, accessibilityLabel, accessibilityHint, onPress }) => (
        <AndroidHeaderIconButton
          key={label}
          icon={icon.name}
          accessibilityLabel={accessibilityLabel}
          accessibilityHint={accessibilityHint}
          onPress={onPress}
        />
      ))}
    </View>
  )

/** A search field that replaces the title bar. The header's buttons are at its end until something is typed. */
export function AndroidSearchHeader({
  placeholder,
  actions,
}: {
  placeholder: string
  actions: HeaderActionItem[]
}) {
  const input = useHomeSearchInput()
  const set = useHomeSearchDispatch()
  const { top, left, right } = useSafeAreaInsets()
  return (
    <View
      className="bg-background pb-2"
      style={{ paddingTop: top + 8, paddingLeft: left, paddingRight: right }}
    >
      <AndroidSearchField value={input} onChangeText={set} placeholder={placeholder}>
        <AndroidHeaderActions items={actions} />
      </AndroidSearchField>
    </View>
  )
}

/** Android's header of a tab's first screen, and of pages like it. */
export const androidIndexHeader = (placeholder: string | undefined, items: () => HeaderActionItem[]) =>
  placeholder
    ? { header: () => <AndroidSearchHeader placeholder={placeholder} actions={items()} /> }
    : { headerRight: () => <AndroidHeaderActions items={items()} /> }
