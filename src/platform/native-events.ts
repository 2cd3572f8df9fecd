/** What the reader view and the player tell the app, apart from their own properties: one line for each event. */
export type NativeEvents = {
  'storyteller:keydown': { keyCode: number }
  /** The reader view's own trail, once it was switched on. */
  voduroDiag: { event: string; detail?: unknown }
}

const listeners = new Map<string, Set<(record: never) => void>>()

export const emitNativeEvent = <E extends keyof NativeEvents>(event: E, record: NativeEvents[E]): void =>
  listeners.get(event)?.forEach((listener) => listener(record as never))

export function onNativeEvent<E extends keyof NativeEvents>(
  event: E,
  listener: (record: NativeEvents[E]) => void,
) {
  const heard = listeners.get(event) ?? new Set()
  listeners.set(event, heard.add(listener))
  return { remove: () => void heard.delete(listener) }
}
