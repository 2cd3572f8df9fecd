import { partition } from 'es-toolkit/array'
import { once } from 'es-toolkit/function'
import { followChangedIds, type ListedBook, openNamesakeSearch } from '#app/database/books/changed-ids.ts'
import type { ChangedId } from '#app/database/books/former-books.ts'
import type { RemoteBook } from './catalog-import.ts'

export const listedBook = ({ remoteId, title, creators = [], formats }: RemoteBook): ListedBook => ({
  id: remoteId,
  title,
  authors: creators.flatMap(({ name, role }) => (role === 'aut' ? name : [])),
  formats: formats.map(({ kind }) => kind),
  sizes: formats.map(({ sizeBytes }) => sizeBytes),
})

/**
 * For sources that import a catalog page by page. A new book with the name of a known one may be the same book with
 * another id. That is only certain once the whole catalog was read, so such books wait until then.
 */
export function holdBackNamesakes(serverUuid: string) {
  const openSearch = once(() => openNamesakeSearch(serverUuid, 'opdsEntryId'))
  const waiting = new Map<string, RemoteBook>()
  return {
    isWaiting: () => waiting.size > 0,
    /** Returns the books that can be imported at once. */
    async sift(books: readonly RemoteBook[]): Promise<RemoteBook[]> {
      const findNamesakes = await openSearch()
      const namesakes = await findNamesakes(books.map(listedBook))
      const [later, now] = partition(books, ({ remoteId }) => namesakes.has(remoteId))
      for (const book of later) waiting.set(book.remoteId, book)
      return now
    },
    /**
     * Returns the waiting books, to be imported now. `gone` are the known books that the catalog no longer contains.
     */
    async release(gone: readonly string[]): Promise<{ books: RemoteBook[]; changed: ChangedId[] }> {
      const books = [...waiting.values()]
      waiting.clear()
      const changed = books.length
        ? await followChangedIds(serverUuid, 'opdsEntryId', books.map(listedBook), gone)
        : []
      return { books, changed }
    },
  }
}
