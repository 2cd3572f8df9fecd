/** Runs one operation at a time. A call during a run starts none, and gets the result of that run. */
export function createSingleFlight<T>() {
  let running: Promise<T> | undefined
  return {
    run(operation: () => Promise<T>): Promise<T> {
      running ??= operation().finally(() => {
        running = undefined
      })
      return running
    },
    get busy(): boolean {
      return running !== undefined
    },
  }
}

/** The same for each key: returns a function that joins the key's running operation, or starts this one. */
export function createKeyedSingleFlight<T>() {
  const running = new Map<string, Promise<T>>()
  return function run(key: string, operation: () => Promise<T>): Promise<T> {
    const flight = running.get(key) ?? operation().finally(() => running.delete(key))
    running.set(key, flight)
    return flight
  }
}
