import pLimit from 'p-limit'
import { keyValues } from '#app/platform/storage/key-value.ts'

/* Remembers which downloads the user removed, oldest first: the storage budget never downloads them again by itself. */

/** Named by an earlier version. */
const KEY = 'downloads.removedByVoduro'
const REMOVED_BY_USER_MAX = 2000
const inOrder = pLimit(1)

async function read(): Promise<string[]> {
  try {
    const stored: unknown = JSON.parse((await keyValues.get(KEY)) ?? '[]')
    return Array.isArray(stored) ? stored.filter((key) => typeof key === 'string') : []
  } catch {
    return []
  }
}
const update = (change: (keys: string[]) => string[]) =>
  inOrder(async () => {
    const before = await read()
    const text = JSON.stringify(change(before).slice(-REMOVED_BY_USER_MAX))
    if (text !== JSON.stringify(before)) await keyValues.set(KEY, text).catch(() => {})
  })

export const removedByUser = {
  all: async (): Promise<Set<string>> => new Set(await inOrder(read)),
  add: (keys: readonly string[]) => update((known) => [...new Set([...known, ...keys])]),
  forget: (keys: readonly string[]) => update((known) => known.filter((key) => !keys.includes(key))),
}
