import { useMemo } from 'react'
import { EMPTY_BOOKS } from '#app/database/books/book-query.ts'
import { useListBooksInAnyListQuery } from '#app/features/library/index-endpoints.ts'
import { useListListsQuery } from '#app/features/library/list-endpoints.ts'
import { useHomeSearch } from '#app/features/navigation/search.tsx'
import { useSyncedLists } from '#app/features/reading-accounts/synced-lists.ts'
import { CatalogEmptyStateCard } from '#app/features/shelves/grids/catalog-list.tsx'
import { HomePosterShelf } from '#app/features/shelves/poster-shelf.tsx'
import { HomeShelvesScroll } from '#app/features/shelves/shelves-scroll.tsx'
import { useListAllServerBooks, useScopedRefresh } from '#app/features/sources/use-refresh.ts'
import { BrowseScreen } from '#app/routes/library/browse-screen.tsx'
import { usePullRefresh } from '#app/ui/lists/pull-refresh.ts'
import { useCurrentTab } from '#app/ui/tabs/current-tab.tsx'
import { ListsCreateFooter, useCreateList } from './create-list-sheet.tsx'
import { buildListShelves } from './list-rules.ts'

const SHELF_LIMIT = 25

export function ListsScreen() {
  const { data: lists, isLoading: areListsLoading } = useListListsQuery()
  const { data: books = EMPTY_BOOKS, isLoading: areBooksLoading } = useListBooksInAnyListQuery()
  const isLoading = areListsLoading || areBooksLoading
  const { providerName, byList } = useSyncedLists()
  const search = useHomeSearch().trim()
  useListAllServerBooks()
  const sync = useScopedRefresh(() => books.map(({ uuid }) => uuid))
  const refresh = usePullRefresh(sync.refetch, sync.isLoading)
  const folder = useCurrentTab() === 'lists' ? '' : 'list/'
  const pathOf = (uuid: string, name: string) => `${folder}${uuid}?name=${encodeURIComponent(name)}`
  const createList = useCreateList(pathOf)
  const shelves = useMemo(
    () =>
      buildListShelves(lists ?? [], books, search).map((shelf) => ({
        list: shelf.list,
        count: shelf.books.length,
        shown: shelf.books.slice(0, SHELF_LIMIT),
      })),
    [lists, books, search],
  )
  const empty = search
    ? { title: 'No matching lists.', description: `Nothing matches “${search}”.` }
    : { title: 'No lists yet.', description: 'Create a list to start organizing your books.' }
  return (
    <HomeShelvesScroll
      {...refresh}
      shelves={(isLoading ? [] : shelves).map(({ list: { uuid, name }, count, shown }) => (
        <HomePosterShelf
          key={uuid}
          label={name}
          href={pathOf(uuid, name)}
          books={shown}
          count={count}
          syncedLabel={byList[uuid] && `Syncs with ${providerName} as ${byList[uuid]}`}
          emptyMessage="No books yet, add some from any book's menu."
        />
      ))}
      emptyState={!shelves.length && !isLoading && <CatalogEmptyStateCard {...empty} />}
      footer={!search && !isLoading && <ListsCreateFooter onCreate={createList} />}
    />
  )
}

export const BrowseLists = () => (
  <BrowseScreen title="Lists" searchPlaceholder="Search lists">
    <ListsScreen />
  </BrowseScreen>
)
