import { getStateFromPath as stateAmong } from 'expo-router/build/fork/getStateFromPath'

type Screens = { [name: string]: string | { path?: string; screens?: Screens } }
type Options = { screens: Screens }

/** Groups such as "(tabs)" may be left out of an address. */
const stepsOf = (path = '') => path.split('/').filter((step) => step && !step.startsWith('('))

/** Leaves out the screens whose address begins otherwise. */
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
 * Stands in for the router's own function (see metro.config.cjs), which prepares every address of the app anew at each
 * step that the reader takes: with eight tabs of a hundred pages that is felt.
 */
export function getStateFromPath(address: string, options?: Options, segments?: string[]) {
  const steps = stepsOf(address.replace(/[?#].*$/s, ''))
  const screens = options && { ...options, screens: screensOn(steps, options.screens) }
  const state = stateAmong(address, screens as never, segments)
  tellOnlyTheFront(state)
  return state
}

type State = { routes: { name: string; params?: object; state?: State }[] }
/**
 * What an address says is for the screen in front, yet the router tells it to those around and below it as well: they
 * would show it in their own addresses on the way back.
 */
function tellOnlyTheFront(state: State | undefined) {
  for (const route of state?.routes ?? []) {
    const isInFront = route === state!.routes.at(-1) && !route.state
    if (!isInFront && !route.name.includes('[')) delete route.params
    tellOnlyTheFront(route.state)
  }
}
