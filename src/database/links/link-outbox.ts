import { sql } from 'kysely'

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

/**
 * The time of a change to a group, in milliseconds. It is later than the version that is changed, even if that was written
 * by a clock that ran ahead: otherwise the synced folder would undo the change.
 */
export const groupChangeTime = sql<number>`cast(max(
  unixepoch('now', 'subsec') * 1000, unixepoch(book_group.updated_at, 'subsec') * 1000 + 2) as integer)`
/** The same as the group's `updatedAt`. */
export const groupChangedAt = sql<string>`strftime('%Y-%m-%dT%H:%M:%fZ', ${groupChangeTime} / 1000.0, 'unixepoch')`

/** For the preferences that note when the user did something that the tables can't show. */
export const withTimes =
  (keys: readonly string[], time = Date.now()) =>
  (notes: Record<string, unknown>): Record<string, unknown> => ({
    ...notes,
    ...Object.fromEntries(keys.map((key) => [key, time])),
  })
