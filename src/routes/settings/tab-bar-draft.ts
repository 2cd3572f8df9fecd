import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import {
  isTabAvailable,
  normalizeTabOrder,
  OPT_IN_TABS,
  resolveVisibleTabs,
  type TabFeatures,
  type TabName,
} from '#app/core/preferences/tab-model.ts'

type StoredTabs = GlobalPreferences['tabs']
/** The draft that the editor changes until "Done". `hidden` is always in the order of `order`. */
export type TabBarWorkingCopy = {
  order: TabName[]
  hidden: TabName[]
  headerRightAction: StoredTabs['headerRightAction']
}

/**
 * Returns the stored tabs. Tabs whose feature is off are left out; those for which the bar has no room count as hidden.
 */
export function savedTabBar(tabs: StoredTabs, features: TabFeatures): TabBarWorkingCopy {
  const order = normalizeTabOrder(tabs.order).filter((tab) => isTabAvailable(tab, features))
  const visible = resolveVisibleTabs(tabs, features)
  return {
    order,
    hidden: order.filter((tab) => !visible.includes(tab)),
    headerRightAction: tabs.headerRightAction,
  }
}

export function editTabBar(copy: TabBarWorkingCopy, change: Partial<TabBarWorkingCopy>): TabBarWorkingCopy {
  const next = { ...copy, ...change }
  return { ...next, hidden: next.order.filter((tab) => next.hidden.includes(tab)) }
}

/** Returns the preference to store. Tabs that the editor didn't show keep their stored state. */
export const tabsPreferenceOf = (
  copy: TabBarWorkingCopy,
  stored: StoredTabs,
  features: TabFeatures,
): StoredTabs => ({
  ...stored,
  ...copy,
  order: normalizeTabOrder([...copy.order, ...normalizeTabOrder(stored.order)]),
  enabled: OPT_IN_TABS.filter((tab) =>
    isTabAvailable(tab, features) && copy.order.includes(tab)
      ? !copy.hidden.includes(tab)
      : stored.enabled?.includes(tab),
  ),
})
