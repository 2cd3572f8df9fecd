import { useSyncExternalStore } from 'react'
import { createListeners } from '#app/lib/async/listeners.ts'

/** Creates a value for the whole app. Components that read it with `useValue` render again when it changes. */
export function sharedValue<T>(value: T) {
  const listeners = createListeners()
  const read = () => value
  return {
    read,
    subscribe: listeners.add,
    set(next: T) {
      if (Object.is(next, value)) return
      value = next
      listeners.call()
    },
    useValue: () => useSyncExternalStore(listeners.add, read),
  }
}
