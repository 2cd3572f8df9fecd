/** Runs one operation at a time. Whoever asks meanwhile gets the result of the one that is running. */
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
