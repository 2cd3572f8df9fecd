import {
  revealTabsAction,
  rootStackShowsTabs,
  tabLinkHref,
  tabRootActions,
  tabRootLinkTab,
  type NavigationAction,
  type NavigationState,
} from './tab-links.ts'

/** How links and outside requests reach the tabs. The root stack gives it. */
export type TabLinkNavigator = {
  /** Undefined until the navigation is ready. */
  rootState: () => NavigationState | undefined
  dispatch: (action: NavigationAction) => void
  /** Closes what covers the tabs, and shows the address. */
  dismissTo: (href: string) => void
  /** Puts the first screen of the tab below a page that would be alone. */
  push: (href: string) => void
}
let navigator: TabLinkNavigator | undefined

export function registerTabLinkNavigator(given: TabLinkNavigator): () => void {
  navigator = given
  return () => {
    // a newer one may have come first
    if (navigator === given) navigator = undefined
  }
}

/** Whether the link was followed here. Otherwise the router follows it. */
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

/** Opens a page of a tab from outside any screen. False when there is no navigator yet: the caller pushes. */
export function openInTabTree(
  href: string,
  later: (push: () => void) => void = (push) => void setTimeout(push),
): boolean {
  if (!navigator) return false
  const { dispatch, push, rootState } = navigator
  const reveal = revealTabsAction(rootState())
  if (!reveal) {
    push(href)
    return true
  }
  dispatch(reveal)
  // the router must have closed the pages before the push comes
  later(() => push(href))
  return true
}
