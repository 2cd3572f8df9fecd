/* Reports changes of links to the cloud sync. It can't watch the table, because automatic links aren't synced. */

const listeners = new Set<() => void>()

/** Calls the listener after each link change that a person made. Returns the function that stops it. */
export function onLinkPushRequested(listener: () => void): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}

export function scheduleLinkPush(): void {
  for (const listener of listeners)
    try {
      listener()
    } catch {
      // The change is stored, and the next sync pass finds it
    }
}

/** For the preferences that note when the user did something that the tables can't show. */
export const withTimes =
  (keys: readonly string[]) =>
  (notes: Record<string, unknown>): Record<string, unknown> => ({
    ...notes,
    ...Object.fromEntries(keys.map((key) => [key, Date.now()])),
  })
