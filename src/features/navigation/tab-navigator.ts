import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { HOME_HREF } from './landing-choice.ts'
import {
  rootStackMayHoldMedia,
  rootStackShowsLanding,
  rootStackShowsTabs,
  tabLinkHref,
  tabRootActions,
  tabRootLinkTab,
  type NavigationAction,
  type NavigationState,
} from './tab-links.ts'

/** The navigation functions for links that arrive outside any screen. The root stack provides them. */
export type TabLinkNavigator = {
  /** Undefined until the navigation is ready. */
  rootState: () => NavigationState | undefined
  dispatch: (action: NavigationAction) => void
  /** Closes the pages over the tabs and shows the address. */
  dismissTo: (href: string) => void
  /** Opens the address, with the first screen of its tab below it. */
  push: (href: string) => void
}
let navigator: TabLinkNavigator | undefined
const firstNavigator = Promise.withResolvers<void>()
/** Resolves once pages can be opened. Links and dropped files also arrive while the first screen is being drawn. */
export const untilNavigable = (): Promise<void> => firstNavigator.promise

export function registerTabLinkNavigator(given: TabLinkNavigator): () => void {
  navigator = given
  firstNavigator.resolve()
  return () => {
    // A newer navigator may have been set already
    if (navigator === given) navigator = undefined
  }
}

/**
 * Returns whether the reader or the player is open. The preference alone can be out of date: it still names the last book
 * when the app was closed with it, and started on another page.
 */
export const isMediaOpen = ({ openMediaSession }: Pick<GlobalPreferences, 'openMediaSession'>): boolean =>
  openMediaSession !== null && rootStackMayHoldMedia(navigator?.rootState())

/** Returns whether the link was opened here. Otherwise the router opens it. */
export function routeTabLinkOverRoot(link: string): boolean {
  const href = tabLinkHref(link)
  if (!navigator || href === null) return false
  const state = navigator.rootState()
  const tab = tabRootLinkTab(link)
  const actions = tab && tabRootActions(state, tab)
  if (actions) {
    for (const action of actions) navigator.dispatch(action)
    return true
  }
  if (rootStackShowsTabs(state)) return false
  navigator.dismissTo(href)
  return true
}

/**
 * Opens a page of a tab from outside any screen. Returns false when there is no navigator yet; the caller then pushes
 * the page.
 */
export function openInTabTree(href: string): boolean {
  if (!navigator) return false
  const state = navigator.rootState()
  const isStarting = rootStackShowsLanding(state)
  // In place of the landing page, this one would be the first, from which the browser's Back leaves the app
  if (isStarting) navigator.dismissTo(HOME_HREF)
  if (isStarting || rootStackShowsTabs(state)) navigator.push(href)
  // In one step, as a page with unsaved changes may ask whether to close it
  else navigator.dismissTo(href)
  return true
}
