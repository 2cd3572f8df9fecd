/**
 * "active": in front. "background": out of sight, or closing.
 * "inactive" is for a phone's short interruptions; a computer's window that stands beside another is still in use.
 */
export type AppState = 'active' | 'inactive' | 'background'

let state: AppState = 'active'
const listeners = new Set<(state: AppState) => void>()

export const appState = () => state

/** Hears each change; gives the function that stops listening. */
export function onAppState(listener: (state: AppState) => void) {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** Only the device says this, and tests in its place. */
export function setAppState(next: AppState) {
  if (next === state) return
  state = next
  for (const listener of listeners) listener(next)
}

export function followVisibility() {
  const look = () => setAppState(document.visibilityState === 'hidden' ? 'background' : 'active')
  document.addEventListener('visibilitychange', look)
  window.addEventListener('pageshow', look)
  // a page that closes in full view says nothing else
  window.addEventListener('pagehide', () => setAppState('background'))
  look()
}
