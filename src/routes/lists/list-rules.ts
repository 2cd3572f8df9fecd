import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { ReadingListRow } from '#app/database/shelves/reading-lists.ts'
import { foldText } from '#app/lib/text/comparable-text.ts'
import { countOf } from '#app/lib/text/format.ts'

type ListedBook = Pick<EntryBook, 'title' | 'createdAt'> & {
  authors: readonly { name: string }[]
  lists: readonly { uuid: string; addedAt: string | null }[]
}

/**
 * Returns each list with its books, the last added first. If a list's name matches the search, all its books are
 * included.
 */
export function buildListShelves<List extends Pick<ReadingListRow, 'uuid' | 'name'>, Book extends ListedBook>(
  lists: readonly List[],
  books: readonly Book[],
  search: string,
): { list: List; books: Book[] }[] {
  const query = foldText(search.trim())
  const matches = (text: string) => foldText(text).includes(query)
  const memberships = Map.groupBy(
    books.flatMap((book) =>
      book.lists.map(({ uuid, addedAt }) => ({ uuid, book, added: Date.parse(addedAt ?? book.createdAt) })),
    ),
    ({ uuid }) => uuid,
  )
  return lists.flatMap((list) => {
    const all = (memberships.get(list.uuid) ?? [])
      .toSorted((a, b) => b.added - a.added)
      .map(({ book }) => book)
    if (matches(list.name)) return { list, books: all }
    const found = all.filter(
      ({ title, authors }) => matches(title) || authors.some(({ name }) => matches(name)),
    )
    return found.length ? { list, books: found } : []
  })
}

export const listSummary = (
  { autoDownload, showOnHome }: Pick<ReadingListRow, 'autoDownload' | 'showOnHome'>,
  count: number,
  syncedWith?: string,
): string =>
  [countOf(count, 'book'), autoDownload === 1 && 'Auto-download', showOnHome === 1 && 'On Home', syncedWith]
    .filter(Boolean)
    .join(' · ')

export function autoDownloadSubtitle(
  { autoDelete, manualOrder }: Pick<ReadingListRow, 'autoDelete' | 'manualOrder'>,
  hasLimit: boolean,
): string {
  if (autoDelete === 1) return 'Turn off Auto-delete to enable auto-download'
  if (!hasLimit) return 'Download every book added to this list. Set a download limit in Downloads.'
  return manualOrder === 1
    ? 'Books download from the top of the list. When the download limit is full, the bottom comes off first.'
    : 'Newest books download first. When the download limit is full, the oldest come off first.'
}

/** Relative to the current tab. */
export const listSettingsPath = (uuid: string, name?: string): string =>
  `settings/list-management/${uuid}${name ? `?name=${encodeURIComponent(name)}` : ''}`
