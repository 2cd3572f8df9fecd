import { useMemo } from 'react'
import { buildSectionIndex, letterForName } from '#app/database/books/text.ts'
import { emptyLibraryState, queryHasAnswered } from '#app/features/library/empty-state.ts'
import { useListAuthorSummariesQuery } from '#app/features/library/index-endpoints.ts'
import { useHomeSearch } from '#app/features/navigation/search.tsx'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import {
  CatalogEmptyStateCard,
  CatalogEmptyStateLinkAction,
  CatalogHeaderLabel,
  CatalogInlineTextSeparator,
  CatalogListScreen,
  useHasBeenFocused,
} from '#app/features/shelves/grids/catalog-list.tsx'
import { CatalogGlassListItem, CatalogGlassRowSkeleton } from '#app/features/shelves/grids/catalog-rows.tsx'
import { useListServersQuery } from '#app/features/sources/server-endpoints.ts'
import { useListAllServerBooks } from '#app/features/sources/use-refresh.ts'
import { foldText } from '#app/lib/text/comparable-text.ts'
import { countOf } from '#app/lib/text/format.ts'
import { usePullRefresh } from '#app/ui/lists/pull-refresh.ts'
import { BrowseScreen } from './browse-screen.tsx'

const emptyCards = (search: string) => ({
  none: null,
  noMatch: (
    <CatalogEmptyStateCard title="No matching authors." description={`No authors match “${search}”.`} />
  ),
  noBooks: <CatalogEmptyStateCard title="No authors yet." />,
  addSource: (
    <CatalogEmptyStateCard
      title="No authors yet."
      description="Connect a source to sync your library."
      action={
        <CatalogEmptyStateLinkAction
          href="server"
          label="Open Servers"
          accessibilityLabel="Open servers"
          accessibilityHint="Connect a source"
        />
      }
    />
  ),
})

export function AuthorsScreen() {
  const { tabPush } = useTabRouter()
  const search = useHomeSearch().trim()
  const summaries = useListAuthorSummariesQuery(undefined, { skip: !useHasBeenFocused() })
  const servers = useListServersQuery()
  const { refetch, isLoading } = useListAllServerBooks()
  const pull = usePullRefresh(refetch, isLoading)
  const authors = useMemo(() => {
    const wanted = foldText(search)
    return summaries.data?.filter(({ name }) => foldText(name).includes(wanted)) ?? []
  }, [summaries.data, search])
  const sectionIndex = useMemo(() => buildSectionIndex(authors, ({ name }) => letterForName(name)), [authors])
  const emptyState = emptyLibraryState({
    loaded: queryHasAnswered(summaries),
    isEmpty: authors.length === 0,
    narrowed: search !== '',
    sourcesLoaded: queryHasAnswered(servers),
    hasSources: Boolean(servers.data?.length),
  })
  return (
    <CatalogListScreen
      {...pull}
      data={authors}
      sectionIndex={sectionIndex}
      separatorHeight={8}
      keyExtractor={({ uuid }) => uuid}
      itemSeparator={CatalogInlineTextSeparator}
      listHeader={
        summaries.data && <CatalogHeaderLabel>{countOf(authors.length, 'author')}</CatalogHeaderLabel>
      }
      listEmpty={emptyCards(search)[emptyState]}
      renderSkeletonRow={() => <CatalogGlassRowSkeleton />}
      renderItem={({ item }) => (
        <CatalogGlassListItem
          title={item.name}
          subtitle={countOf(item.bookCount, 'book')}
          coverBookUuids={item.coverBookUuids}
          onPress={() => tabPush(`author/${item.uuid}?name=${encodeURIComponent(item.name)}`)}
        />
      )}
    />
  )
}

export const BrowseAuthorsScreen = () => (
  <BrowseScreen title="Authors" searchPlaceholder="Search authors">
    <AuthorsScreen />
  </BrowseScreen>
)
