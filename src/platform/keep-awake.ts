import { onAppState } from './app-state.ts'

const tags = new Set<string>()
let wakeLock: { lock: Promise<WakeLockSentinel | undefined>; stopListening: () => void } | undefined

/** Undefined where the browser has no wake lock or refuses one, as on a low battery. */
const requestLock = async () => globalThis.navigator?.wakeLock?.request('screen').catch(() => undefined)

/** Keeps the screen on until every tag has been released. */
export function activateKeepAwake(tag: string): void {
  tags.add(tag)
  wakeLock ??= {
    lock: requestLock(),
    // The browser drops the lock whenever the page is hidden
    stopListening: onAppState((state) => {
      if (state === 'active' && wakeLock) wakeLock.lock = requestLock()
    }),
  }
}

export function deactivateKeepAwake(tag: string): void {
  tags.delete(tag)
  if (tags.size || !wakeLock) return
  wakeLock.stopListening()
  void wakeLock.lock.then((lock) => lock?.release())
  wakeLock = undefined
}
