import { isTabName, type TabName } from '#app/core/preferences/tab-model.ts'
import { withoutTrailingSlashes } from '#app/lib/addresses/trailing-slashes.ts'

/** The parts of the router's state that are read here. */
export type NavigationState = {
  key?: string
  type?: string
  index?: number
  stale?: boolean
  routeNames?: string[]
  routes: { name: string; key?: string; state?: NavigationState }[]
}
export type NavigationAction =
  | { type: 'POP_TO_TOP'; target: string }
  | { type: 'JUMP_TO'; target: string; payload: { name: TabName } }

/** The first screen of every tab. */
const TAB_STACK_ANCHOR = 'index'

/**
 * Returns the path for a link to a page of a tab: "/library/book/7" for "scheme://library/book/7". Returns null for web
 * addresses.
 */
export function tabLinkHref(link: string): string | null {
  const [, scheme, rest] = /^([a-z][a-z\d+.-]*):\/\/\/*(.*)$/is.exec(link) ?? []
  if (scheme === undefined || rest === undefined || /^https?$/i.test(scheme)) return null
  return isTabName(/^[^/?#]*/.exec(rest)![0]) ? `/${rest}` : null
}

/** Returns the tab whose first screen the link names, or null. */
export function tabRootLinkTab(link: string): TabName | null {
  const name = withoutTrailingSlashes(tabLinkHref(link)?.replace(/[?#].*$/s, '') ?? '').slice(1)
  return isTabName(name) ? name : null
}

const focusedIndex = ({ index, routes }: NavigationState) => index ?? routes.length - 1
const focused = (state: NavigationState) => state.routes[focusedIndex(state)]

function rootStack(rootState: NavigationState | undefined) {
  let state = rootState
  for (let level = 0; level < 4 && state; level++) {
    const route: NavigationState['routes'][number] | undefined = focused(state)
    if (route?.name === '(root)') return route.state
    state = route?.state
  }
  return undefined
}

function frontOfRootStack(rootState: NavigationState | undefined): string | undefined {
  const stack = rootStack(rootState)
  return stack && focused(stack)?.name
}
/** Returns whether the tabs are visible, not covered by a page of the root stack. */
export const rootStackShowsTabs = (rootState: NavigationState | undefined): boolean =>
  (frontOfRootStack(rootState) ?? '(tabs)') === '(tabs)'
/** Returns whether the page with which the app starts still covers the tabs. */
export const rootStackShowsLanding = (rootState: NavigationState | undefined): boolean =>
  frontOfRootStack(rootState) === 'index'

/** Returns whether the reader or the player is open, perhaps below a sheet. True while that isn't known. */
export const rootStackMayHoldMedia = (rootState: NavigationState | undefined): boolean =>
  rootStack(rootState)?.routes.some(({ name }) => /^(media|listen|read)\//.test(name)) ?? true

/** Returns the actions that show the first screen of a tab; none when it is shown already. */
export function tabRootActions(
  rootState: NavigationState | undefined,
  tab: TabName,
): NavigationAction[] | null {
  const stack = rootStack(rootState)
  const tabs = stack?.routes[0]?.name === '(tabs)' ? stack.routes[0].state : undefined
  if (!stack?.key || !tabs?.key) return null
  const actions: NavigationAction[] = []
  if (focused(tabs)?.name !== tab) actions.push({ type: 'JUMP_TO', target: tabs.key, payload: { name: tab } })
  const own = tabs.routes.find(({ name }) => name === tab)?.state
  if (own?.key && own.routes.length > 1) actions.push({ type: 'POP_TO_TOP', target: own.key })
  // Last, because an action goes through the page in front: a stack that this closes would lose those that follow
  if (focusedIndex(stack) !== 0) actions.push({ type: 'POP_TO_TOP', target: stack.key })
  return actions
}

/** Returns the stack with the tab's first screen below its only page, or null when nothing is missing. */
export function anchoredStackState<S extends NavigationState>(state: S | undefined): S | null {
  const [lone, ...more] = state?.routes ?? []
  if (!state || !lone || more.length || lone.name === TAB_STACK_ANCHOR || state.stale !== false) return null
  if ((state.type ?? 'stack') !== 'stack' || !state.routeNames?.includes(TAB_STACK_ANCHOR)) return null
  return { ...state, index: 1, routes: [{ name: TAB_STACK_ANCHOR }, lone] }
}
