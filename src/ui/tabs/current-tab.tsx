import { createContext, use } from 'react'
import type { TabName } from '#app/core/preferences/tab-model.ts'

const TabNameContext = createContext<TabName | undefined>(undefined)
/** Tells all screens of a tab stack its name: screens of other tabs stay mounted, so the address can't tell. */
export const TabNameProvider = TabNameContext.Provider
/** Undefined outside every tab stack. */
export const useTabNameContext = () => use(TabNameContext)

/** The tab of the current address, for what stands outside every tab stack. */
export const SegmentsTabContext = createContext<TabName | undefined>(undefined)
/** Undefined before the router knows the address. */
export const useSegmentsTab = () => use(SegmentsTabContext)

/** The name of the tab that a screen belongs to. */
export function useCurrentTab(): TabName {
  const enclosing = useTabNameContext()
  const addressed = useSegmentsTab()
  return enclosing ?? addressed ?? 'home'
}
