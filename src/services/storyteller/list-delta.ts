import { createTimeSlicer } from '#app/core/idle.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import type { StorytellerBook } from './book-record.ts'

/** The stored data of a listed book, which shows next time whether it has changed. */
export type ListedBook = { uuid: string; digest: string }

/** Returns a hash of 64 bits from two multiplicative ones. It only detects changes and isn't secure. */
function digestOf(text: string): string {
  let low = 0x811c9dc5
  let high = text.length
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index)
    low = Math.imul(low ^ code, 0x01000193)
    high = Math.imul((high ^ code) + (high >>> 15), 0x5bd1e995)
  }
  return `${(low >>> 0).toString(36)}.${(high >>> 0).toString(36)}`
}

export async function digestBookList(records: readonly StorytellerBook[]): Promise<ListedBook[]> {
  const slicer = createTimeSlicer(undefined, undefined, 'storyteller sync')
  const list: ListedBook[] = []
  for (const record of records) {
    list.push({ uuid: record.uuid, digest: digestOf(JSON.stringify(record)) })
    if (slicer.due()) await slicer.yield()
  }
  slicer.finish()
  return list
}

/** Reads a stored list. Earlier versions stored the records themselves. */
export const readStoredBookList = (stored: readonly unknown[]): ListedBook[] =>
  stored.filter(isRecord).map((entry) => ({
    uuid: String(entry.uuid),
    digest: typeof entry.digest === 'string' ? entry.digest : digestOf(JSON.stringify(entry)),
  }))

/**
 * Includes the number of local books, so that a book that the user deleted here comes back even if the server's answer
 * is the same.
 */
export const listBooksFingerprint = (list: readonly ListedBook[], localBookCount: number): string =>
  `${localBookCount}\n${list.map(({ digest }) => digest).join()}`

/**
 * Compares a list with the previous one. `held` maps the server's book uuids to the library's. A book that is in
 * neither list stays: it was imported individually, possibly after the list was made.
 */
export function reconcileListBooksDelta(
  current: readonly ListedBook[],
  previous: readonly ListedBook[],
  held: ReadonlyMap<string, string>,
) {
  const before = new Map(previous.map(({ uuid, digest }) => [uuid, digest]))
  const listed = new Set(current.map(({ uuid }) => uuid))
  const added = new Set<string>()
  const updated = new Set<string>()
  for (const { uuid, digest } of current)
    if (!before.has(uuid) || !held.has(uuid)) added.add(uuid)
    else if (before.get(uuid) !== digest) updated.add(uuid)
  return { added, updated, missing: previous.filter(({ uuid }) => !listed.has(uuid) && held.has(uuid)) }
}
