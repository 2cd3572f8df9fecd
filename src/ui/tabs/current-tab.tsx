import { createContext, use } from 'react'

/** The tab of the enclosing tab stack: screens of other tabs stay mounted, so the address can't tell. */
export const TabNameContext = createContext<string | undefined>(undefined)
/** The tab of the current address, for what stands outside every tab stack. */
export const SegmentsTabContext = createContext<string | undefined>(undefined)

/** Undefined before the router knows the address. */
export const useSegmentsTab = () => use(SegmentsTabContext)

/** The name of the tab that a screen belongs to. */
export function useCurrentTab() {
  const enclosing = use(TabNameContext)
  const addressed = useSegmentsTab()
  return enclosing ?? addressed ?? 'home'
}
