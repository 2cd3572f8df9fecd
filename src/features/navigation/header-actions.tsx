import { resolveVisibleTabs, type TabName } from '#app/core/preferences/tab-model.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import type { HeaderIconAction } from '#app/ui/layout/header-options.tsx'
import { useTabRouter } from './tab-router.ts'

/** Opaque headers, in the colour of the page. */
export const HEADER_IS_GLASS = false

/** Buttons that a header has in addition to those of every tab. */
export type HeaderRightOptions = { patreon?: boolean; royalRoad?: boolean; addBooks?: boolean }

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

/** Returns a function, as `headerButtons` takes it. */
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
  return (): HeaderIconAction[] =>
    shown.map(({ label, spoken = label, icon, hint, path }) => ({
      label,
      icon,
      accessibilityLabel: spoken,
      accessibilityHint: hint,
      onPress: () => (path ? tabPush(path) : void onFollowStory?.()),
    }))
}
