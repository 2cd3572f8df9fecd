/** Returns a function that runs each task after the earlier tasks of its key have ended, however they ended. */
export function createSerializer() {
  const queues = new Map<string, Promise<unknown>>()
  return function serialized<T>(key: string, task: () => Promise<T>): Promise<T> {
    const result = (queues.get(key) ?? Promise.resolve()).then(task)
    const ended: Promise<unknown> = result
      .catch(() => {})
      .then(() => queues.get(key) === ended && queues.delete(key))
    queues.set(key, ended)
    return result
  }
}
