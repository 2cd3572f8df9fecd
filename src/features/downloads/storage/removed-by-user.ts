import pLimit from 'p-limit'
import { db } from '#app/database/handles.ts'
import { decodeJsonColumn } from '#app/database/json-columns.ts'
import { linkingEnabled } from '#app/database/links/linking-mode.ts'
import { valueList } from '#app/database/value-list.ts'
import { keyValues } from '#app/platform/storage/key-value.ts'

/* Remembers which downloads the user removed, oldest first: the storage budget never downloads them again by itself. */

/** Named by an earlier version. */
const KEY = 'downloads.removedByVoduro'
const REMOVED_BY_USER_MAX = 2000
const inOrder = pLimit(1)

async function read(): Promise<string[]> {
  const stored = decodeJsonColumn(await keyValues.get(KEY).catch(() => null))
  return Array.isArray(stored) ? stored.filter((key) => typeof key === 'string') : []
}
const update = (change: (keys: string[]) => string[]) =>
  inOrder(async () => {
    const before = await read()
    const text = JSON.stringify(change(before).slice(-REMOVED_BY_USER_MAX))
    if (text !== JSON.stringify(before)) await keyValues.set(KEY, text).catch(() => {})
  })

/**
 * Returns the keys of the same downloads from all copies of their books. Which copy provides one changes with what is read,
 * chosen and switched on.
 */
export async function inAllCopies(keys: Iterable<string>): Promise<Set<string>> {
  const all = new Set(keys)
  const byBook = Map.groupBy(all, (key) => key.slice(0, key.lastIndexOf(':')))
  const copies = linkingEnabled()
    ? await db
        .selectFrom('bookEntryMember')
        .selectAll()
        .where('bookUuid', 'in', valueList([...byBook.keys()]))
        .execute()
    : []
  for (const { bookUuid, memberUuid } of copies)
    for (const key of byBook.get(bookUuid)!) all.add(memberUuid + key.slice(bookUuid.length))
  return all
}

export const removedByUser = {
  all: async (): Promise<Set<string>> => inAllCopies(await inOrder(read)),
  add: (keys: readonly string[]) => update((known) => [...new Set([...known, ...keys])]),
  async forget(keys: readonly string[]): Promise<void> {
    const forgotten = await inAllCopies(keys)
    await update((known) => known.filter((key) => !forgotten.has(key)))
  },
}
