import { useMemo, useState } from 'react'
import type { LibraryFilter, LibraryRelation } from '#app/database/entries/library-filter.ts'
import type { BookFormat } from '#app/database/schema.ts'
import {
  useGetLibraryBookCountQuery,
  useListLibraryBookIndexQuery,
} from '#app/features/library/index-endpoints.ts'
import { naturalSortDirection, type SortDirection } from '#app/features/library/slice.ts'
import type { FilterBarProps } from './filter-bar.tsx'

/** Returns which serials and podcasts the page of a relation includes. */
export function relationFeedScope(kind: LibraryRelation['kind']): Pick<LibraryFilter, 'feeds'> {
  if (kind === 'list') return {}
  return { feeds: kind === 'author' ? 'serials' : 'none' }
}

type Filters = { format: BookFormat | null; status: string; download: string }
const NO_FILTERS: Filters = { format: null, status: 'all', download: 'all' }

/** The search, sort and filters of a grid whose books are fixed by `scope`. They last as long as the screen. */
export function useBookScopeFilters(scope: LibraryFilter) {
  const [query, setQuery] = useState('')
  const [sort, setSort] = useState<{ sortBy: string; sortDirection: SortDirection }>({
    sortBy: 'title',
    sortDirection: 'asc',
  })
  const [{ format, status, download }, setFilters] = useState(NO_FILTERS)
  const change = (patch: Partial<Filters>) => setFilters((filters) => ({ ...filters, ...patch }))

  const terms = query.split(/\s+/).filter(Boolean)
  const searching = terms.length > 0
  const showDownloadFilter = (scope.download ?? 'all') === 'all'
  // The query cache compares arguments by value, so a scope built anew on each render starts no new query
  const index = useListLibraryBookIndexQuery({
    ...scope,
    formats: format ? [format] : [],
    status,
    ...(showDownloadFilter && { download }),
    ...sort,
    terms,
    withFirstRows: true,
  })
  const count = useGetLibraryBookCountQuery(scope)
  const ids = useMemo(() => index.data?.map(({ uuid }) => uuid) ?? [], [index.data])
  const activeFilterCount = [format, status !== 'all', showDownloadFilter && download !== 'all'].filter(
    Boolean,
  ).length

  const filterProps: FilterBarProps = {
    ...sort,
    onSortByChange: (sortBy) =>
      setSort((last) => {
        const reversed = last.sortDirection === 'asc' ? 'desc' : 'asc'
        return { sortBy, sortDirection: sortBy === last.sortBy ? reversed : naturalSortDirection(sortBy) }
      }),
    isUpdating: index.isFetching && index.currentData === undefined,
    formatFilter: format,
    onFormatFilterChange: (value) => change({ format: value }),
    statusFilter: status,
    onStatusFilterChange: (value) => change({ status: value }),
    downloadFilter: download,
    onDownloadFilterChange: (value) => change({ download: value }),
    sourceFilter: null,
    onSourceFilterChange: () => {},
    sources: [],
    onReset: () => setFilters(NO_FILTERS),
    activeFilterCount,
    filteredCount: ids.length,
    totalCount: count.currentData,
    showDownloadFilter,
    searching,
  }
  return {
    ids,
    isLoading: index.isLoading,
    query,
    setQuery,
    searching,
    narrowed: searching || activeFilterCount > 0,
    filterProps,
  }
}
export type BookScopeFilters = ReturnType<typeof useBookScopeFilters>
