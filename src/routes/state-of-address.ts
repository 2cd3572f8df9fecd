import { getStateFromPath as stateAmong } from 'expo-router/build/fork/getStateFromPath'

type Screens = { [name: string]: string | { path?: string; screens?: Screens } }
type Options = { screens: Screens }

/** Groups such as "(tabs)" may be left out of an address. */
const stepsOf = (path = '') => path.split('/').filter((step) => step && !step.startsWith('('))

/** Returns the screens whose path can match the start of the address. */
function screensOn(steps: string[], screens: Screens): Screens {
  const kept: Screens = {}
  for (const [name, screen] of Object.entries(screens)) {
    const own = stepsOf(typeof screen === 'string' ? screen : screen.path)
    if (own.some((step, at) => !/^[:*]/.test(step) && step !== steps[at])) continue
    const below = typeof screen === 'object' && screen.screens
    kept[name] = below ? { ...screen, screens: screensOn(steps.slice(own.length), below) } : screen
  }
  return kept
}

/**
 * Replaces the router's own function (see metro.config.cjs), which processes all paths of the app again for each
 * navigation. With eight tabs of a hundred pages, that is noticeable.
 */
export function getStateFromPath(address: string, options?: Options, segments?: string[]) {
  const steps = stepsOf(address.replace(/[?#].*$/s, ''))
  const screens = options && { ...options, screens: screensOn(steps, options.screens) }
  const state = stateAmong(address, screens as never, segments)
  keepParamsInFront(state)
  return state
}

type State = { routes: { name: string; params?: object; state?: State }[] }
/**
 * Keeps the address's parameters for the screen in front only. The router also passes them to the screens around and
 * below it, which would then show them in their own addresses.
 */
function keepParamsInFront(state: State | undefined) {
  for (const route of state?.routes ?? []) {
    const isInFront = route === state!.routes.at(-1) && !route.state
    if (!isInFront && !route.name.includes('[')) delete route.params
    keepParamsInFront(route.state)
  }
}
