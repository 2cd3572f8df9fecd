/** The tabs of the app in their default order. */
export const DEFAULT_TAB_ORDER = [
  'home',
  'library',
  'authors',
  'lists',
  'serials',
  'podcasts',
  'stats',
  'settings',
] as const
export type TabName = (typeof DEFAULT_TAB_ORDER)[number]

/** Can't be hidden. */
const LOCKED_TAB: TabName = 'home'
/** Show only when they were switched on and their feature is there. */
export const OPT_IN_TABS: readonly TabName[] = ['serials', 'podcasts']
export const MIN_VISIBLE_TABS = 2
export const MAX_VISIBLE_TABS = 5

export const TAB_META: Record<
  TabName,
  { label: string; icon: string; selectedIcon: string; subtitle: string }
> = {
  home: {
    label: 'Home',
    icon: 'house',
    selectedIcon: 'house.fill',
    subtitle: 'Shelves and continue reading',
  },
  library: {
    label: 'Library',
    icon: 'books.vertical',
    selectedIcon: 'books.vertical.fill',
    subtitle: 'Every book, filtered and sorted',
  },
  authors: {
    label: 'Authors',
    icon: 'person.2',
    selectedIcon: 'person.2.fill',
    subtitle: 'Browse by author',
  },
  lists: {
    label: 'Lists',
    icon: 'list.bullet.rectangle',
    selectedIcon: 'list.bullet.rectangle.fill',
    subtitle: 'Your lists and To Be Read',
  },
  serials: {
    label: 'Serials',
    icon: 'newspaper',
    selectedIcon: 'newspaper.fill',
    subtitle: 'Patreon and Royal Road',
  },
  podcasts: { label: 'Podcasts', icon: 'mic', selectedIcon: 'mic.fill', subtitle: 'Every show you follow' },
  stats: {
    label: 'Stats',
    icon: 'chart.bar',
    selectedIcon: 'chart.bar.fill',
    subtitle: 'Reading and library totals',
  },
  settings: {
    label: 'Settings',
    icon: 'gearshape',
    selectedIcon: 'gearshape.fill',
    subtitle: 'App settings as a tab',
  },
}

export type TabFeatures = { serials: boolean; podcasts: boolean }
type TabsPreference = { order?: unknown; hidden?: unknown; enabled?: unknown }

export const isTabName = (x: unknown): x is TabName => DEFAULT_TAB_ORDER.includes(x as TabName)
export const isHideable = (tab: TabName): boolean => tab !== LOCKED_TAB
export const isTabAvailable = (tab: TabName, features: TabFeatures): boolean =>
  tab === 'serials' || tab === 'podcasts' ? features[tab] : true

export const resolveTabFromSegments = (segments: readonly string[]): TabName =>
  segments.find(isTabName) ?? LOCKED_TAB

const tabsIn = (stored: unknown) => (Array.isArray(stored) ? stored.filter(isTabName) : [])

/** All tabs, each once: those of the given order first. */
export const normalizeTabOrder = (order: unknown): TabName[] => [
  ...new Set([...tabsIn(order), ...DEFAULT_TAB_ORDER]),
]

/** The tabs that the bar shows, in order. */
export function resolveVisibleTabs(
  tabs?: TabsPreference | null,
  features: TabFeatures = { serials: false, podcasts: false },
): TabName[] {
  const hidden = tabsIn(tabs?.hidden).filter(isHideable)
  const enabled = tabsIn(tabs?.enabled)
  return normalizeTabOrder(tabs?.order)
    .filter((tab) => !hidden.includes(tab))
    .filter((tab) => !OPT_IN_TABS.includes(tab) || (enabled.includes(tab) && isTabAvailable(tab, features)))
    .slice(0, MAX_VISIBLE_TABS)
}

export const canHideTab = (tab: TabName, visible: readonly TabName[]): boolean =>
  isHideable(tab) && (!visible.includes(tab) || visible.length > MIN_VISIBLE_TABS)
export const canShowTab = (tab: TabName, visible: readonly TabName[]): boolean =>
  visible.includes(tab) || visible.length < MAX_VISIBLE_TABS

/** Returns the tabs that are hidden by a preference in its first format. */
export function hiddenTabsFromLegacy(
  legacy: { hidden?: unknown; showStats?: unknown } | null | undefined,
): TabName[] {
  const hidden = new Set<TabName>([...tabsIn(legacy?.hidden).filter(isHideable), 'settings'])
  if (legacy?.showStats === false) hidden.add('stats')
  return DEFAULT_TAB_ORDER.filter((tab) => hidden.has(tab))
}
