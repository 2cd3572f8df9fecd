import { createListeners } from '#app/lib/async/listeners.ts'
import { onWake, watchForSleep } from './wake.ts'

/**
 * "active": visible. "background": hidden, or closing. "inactive" is only for a phone's short interruptions, as a
 * window beside another one is still in use.
 */
export type AppState = 'active' | 'inactive' | 'background'

let state: AppState = 'active'
const listeners = createListeners<[AppState]>()

export const appState = () => state

/** Calls the listener with each change. Returns the function that stops listening. */
export const onAppState = listeners.add

/** Called by the device only, and by tests. */
export function setAppState(next: AppState) {
  if (next === state) return
  state = next
  listeners.call(next)
}

export function followVisibility() {
  const update = () => setAppState(document.visibilityState === 'hidden' ? 'background' : 'active')
  document.addEventListener('visibilitychange', update)
  window.addEventListener('pageshow', update)
  // A visible page that closes sends no other event
  window.addEventListener('pagehide', () => setAppState('background'))
  update()
  // While this one slept, another device may have continued the book. The player stops first
  onWake(() =>
    setTimeout(() => {
      if (state !== 'active') return
      setAppState('background')
      setAppState('active')
    }),
  )
  watchForSleep()
}
