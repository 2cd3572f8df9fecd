import { useSyncExternalStore } from 'react'

/** Creates a value for the whole app. Components that read it with `use` render again when it changes. */
export function sharedValue<T>(value: T) {
  const listeners = new Set<() => void>()
  const read = () => value
  const subscribe = (listener: () => void) => {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }
  return {
    read,
    subscribe,
    set(next: T) {
      if (Object.is(next, value)) return
      value = next
      for (const tell of listeners) tell()
    },
    use: () => useSyncExternalStore(subscribe, read),
  }
}
