import type { Locator } from '#app/lib/publication/locator.ts'
import { keyValues } from '#app/platform/storage/key-value.ts'

export type Kept = { place?: Locator; bookmarks: Locator[] }

const keyOf = (folder: string) => `readerBench ${folder}`

/** Where the book was left, and its bookmarks. */
export async function recall(folder: string): Promise<Kept> {
  try {
    const kept = JSON.parse((await keyValues.get(keyOf(folder))) ?? '{}') as Partial<Kept>
    return { ...kept, bookmarks: kept.bookmarks ?? [] }
  } catch {
    return { bookmarks: [] }
  }
}
/** Waits for nobody: the next page is kept anew. */
export const remember = (folder: string, kept: Kept): void =>
  void keyValues.set(keyOf(folder), JSON.stringify(kept)).catch(() => {})
