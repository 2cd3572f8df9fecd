import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { ListShelves } from '#app/database/shelves/list-shelves.ts'
import { HOME_SHELF_LIMIT, type HomeShelfBooks } from '#app/features/shelves/shelf-books.ts'
import {
  HOME_SHELF_LABELS,
  isHomeShelfKey,
  listShelfKey,
  listsOnHome,
  resolveShelfOrder,
} from '#app/features/shelves/shelf-order.ts'

/** `count` is the number of all books, including those that aren't rendered. */
export type HomeShelf = {
  key: string
  label: string
  href?: string
  books: readonly EntryBook[]
  count: number
}

type Input = {
  shelfBooks: HomeShelfBooks
  /** The number of books on the shelves of which only the first are loaded. */
  totals: Partial<Record<string, number>>
  lists: readonly { uuid: string; name: string; showOnHome: number; sortOrder: number }[]
  listShelves: ListShelves
  shelfLayout?: string
  shelfOrder?: readonly string[]
  hidden: readonly string[]
}

/** Returns the shelves to show, in order, without hidden and empty ones. */
export function buildHomeShelves({
  shelfBooks,
  totals,
  lists,
  listShelves,
  hidden,
  ...order
}: Input): HomeShelf[] {
  const listsByKey = new Map(listsOnHome(lists).map((list) => [listShelfKey(list.uuid), list]))
  function contentOf(key: string) {
    if (isHomeShelfKey(key))
      return {
        label: HOME_SHELF_LABELS[key],
        href: key === 'your-series' ? undefined : `shelf/${key}`,
        books: shelfBooks[key],
        count: Math.max(totals[key] ?? 0, shelfBooks[key].length),
      }
    const list = listsByKey.get(key)!
    return {
      label: list.name,
      href: `list/${list.uuid}`,
      ...(listShelves[list.uuid] ?? { books: [], count: 0 }),
    }
  }
  return resolveShelfOrder(order, [...listsByKey.keys()])
    .filter((key) => !hidden.includes(key))
    .map((key) => {
      const { books, ...shelf } = contentOf(key)
      return {
        key,
        ...shelf,
        books: books.length > HOME_SHELF_LIMIT ? books.slice(0, HOME_SHELF_LIMIT) : books,
      }
    })
    .filter(({ count }) => count > 0)
}
