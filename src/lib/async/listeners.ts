/** Functions that are called whenever something happens. */
export function createListeners<Args extends readonly unknown[] = []>() {
  type Listener = (...args: Args) => void
  const listeners = new Set<Listener>()
  return {
    /** Returns the function that stops listening. */
    add: (listener: Listener) => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    call: (...args: Args) => {
      for (const listener of listeners) listener(...args)
    },
    clear: () => listeners.clear(),
  }
}
