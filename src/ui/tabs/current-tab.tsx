import { createContext, use } from 'react'
import type { TabName } from '#app/core/preferences/tab-model.ts'

const TabNameContext = createContext<TabName | undefined>(undefined)
/**
 * Provides the name of a tab to its screens. They can't use the address, because the screens of other tabs stay
 * mounted.
 */
export const TabNameProvider = TabNameContext.Provider
/** Returns undefined outside of tabs. */
const useTabNameContext = () => use(TabNameContext)

/** The tab in the current address, for components outside of tabs. */
export const SegmentsTabContext = createContext<TabName | undefined>(undefined)
/** Undefined until the router knows the address. */
export const useSegmentsTab = () => use(SegmentsTabContext)

/** Returns the name of the tab to which a screen belongs. */
export function useCurrentTab(): TabName {
  const enclosing = useTabNameContext()
  const addressed = useSegmentsTab()
  return enclosing ?? addressed ?? 'home'
}
