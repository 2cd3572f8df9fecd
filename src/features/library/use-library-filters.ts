import { bindActionCreators } from '@reduxjs/toolkit'
import { useFocusEffect } from 'expo-router'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { deferUntilSettled } from '#app/core/idle.ts'
import { buildSectionIndex } from '#app/database/books/text.ts'
import type { LibraryIndexRow } from '#app/database/entries/library-index.ts'
import { getServerDisplayName } from '#app/database/servers/provider-facts.ts'
import { useHasBeenFocused } from '#app/features/shelves/grids/catalog-list.tsx'
import { useListServersQuery } from '#app/features/sources/server-endpoints.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import type { RootState } from '#app/store/types.ts'
import { queryHasAnswered } from './empty-state.ts'
import {
  libraryReadEndpoints,
  useGetLibraryBookCountQuery,
  useListLibraryBookIndexQuery,
  useListLibraryServerUuidsQuery,
} from './index-endpoints.ts'
import {
  libraryIndexChanged,
  type LibraryIndexSnapshot,
  readLibraryIndexSnapshot,
  writeLibraryIndexSnapshot,
} from './index-snapshot.ts'
import {
  resetFilters,
  setDownloadFilter,
  setFormatFilter,
  setQuery,
  setSortBy,
  setSourceFilter,
  setStatusFilter,
} from './slice.ts'

const NO_ROWS: readonly LibraryIndexRow[] = []

/** Returns the saved rows if they belong to `key`, and saves `answer` when it differs from them. */
function useIndexSnapshot(key: string, answer: readonly LibraryIndexRow[] | undefined) {
  const [opened, setOpened] = useState<LibraryIndexSnapshot | null>(null)
  const remembered = useRef<LibraryIndexSnapshot | null>(null)
  useEffect(() => {
    let open = true
    void (async () => {
      const snapshot = await readLibraryIndexSnapshot()
      if (!open || !snapshot) return
      remembered.current ??= snapshot
      setOpened(snapshot)
    })()
    return () => {
      open = false
    }
  }, [])
  useEffect(() => {
    const last = remembered.current
    if (!answer || (last?.key === key && !libraryIndexChanged(last.entries, answer))) return
    remembered.current = { key, entries: answer }
    // Saved only after the visible rows have been read
    deferUntilSettled(() => remembered.current && writeLibraryIndexSnapshot(remembered.current))
  }, [key, answer])
  return opened?.key === key ? opened.entries : undefined
}

/** The order of these members is part of the snapshot's key. */
const indexFilterOf = (library: RootState['library']) => ({
  formats: library.formatFilter ? [library.formatFilter] : [],
  status: library.statusFilter,
  feeds: 'none',
  download: library.downloadFilter,
  serverUuid: library.sourceFilter,
  sortBy: library.sortBy,
  sortDirection: library.sortDirection,
  terms: library.query.split(/\s+/).filter(Boolean),
})

/**
 * Reads the list of all books in an idle moment, so that it opens filled, and again when the library changes. Used by the
 * screens that lead to it.
 */
export function useLibraryIndexPrefetch(): void {
  const dispatch = useAppDispatch()
  useFocusEffect(
    useCallback(() => {
      let reading: { unsubscribe: () => void } | undefined
      const prefetch = () =>
        dispatch((_dispatch, getState) => {
          const args = { ...indexFilterOf(getState().library), terms: [], withFirstRows: true }
          reading = dispatch(libraryReadEndpoints.endpoints.listLibraryBookIndex.initiate(args))
        })
      const stop = deferUntilSettled(prefetch, { minDelayMs: 0 })
      return () => {
        stop()
        reading?.unsubscribe()
      }
    }, [dispatch]),
  )
}

/** The search, sort and filters of the library, with the ordered ids that they select. */
export function useLibraryFilters() {
  const dispatch = useAppDispatch()
  const library = useAppSelector((state) => state.library)
  const { query, sortBy, sortDirection, formatFilter, statusFilter, downloadFilter, sourceFilter } = library
  const wasFocused = useHasBeenFocused()

  const filter = indexFilterOf(library)
  const searching = filter.terms.length > 0
  const servers = useListServersQuery()
  const { data: totalCount } = useGetLibraryBookCountQuery({ feeds: 'none' })
  const { data: serverUuids } = useListLibraryServerUuidsQuery()
  const index = useListLibraryBookIndexQuery({ ...filter, withFirstRows: true }, { skip: !wasFocused })
  const savedRows = useIndexSnapshot(JSON.stringify(filter), searching ? undefined : index.currentData)
  const bookIndex = index.data ?? savedRows ?? NO_ROWS

  // While rows in another order are read, the previous ones stay visible, and their letters must fit them
  const isUpdating = index.isFetching && index.currentData === undefined
  const [shownSortBy, setShownSortBy] = useState(sortBy)
  if (!isUpdating && shownSortBy !== sortBy) setShownSortBy(sortBy)
  const sectionIndex = useMemo(
    () => (searching || shownSortBy === 'recent' ? [] : buildSectionIndex(bookIndex, ({ letter }) => letter)),
    [bookIndex, searching, shownSortBy],
  )
  const allSources = useMemo(
    () =>
      (serverUuids ?? [])
        .map((uuid) => {
          const server = servers.data?.find((candidate) => candidate.uuid === uuid)
          return { uuid, name: server ? getServerDisplayName(server) : 'Unknown' }
        })
        .toSorted((a, b) => a.name.localeCompare(b.name, undefined, { sensitivity: 'base' })),
    [serverUuids, servers.data],
  )
  const setters = useMemo(
    () => ({
      ...bindActionCreators(
        { setQuery, setSortBy, setFormatFilter, setStatusFilter, setDownloadFilter, setSourceFilter },
        dispatch,
      ),
      // Wrapped so that a press event never becomes the action's payload.
      resetFilters: () => dispatch(resetFilters()),
    }),
    [dispatch],
  )
  const activeFilterCount = [
    formatFilter,
    statusFilter !== 'all',
    downloadFilter !== 'all',
    sourceFilter,
  ].filter(Boolean).length

  return {
    query,
    searching,
    sortBy,
    sortDirection,
    formatFilter,
    statusFilter,
    downloadFilter,
    sourceFilter,
    bookIndex,
    indexReady: index.data !== undefined,
    sectionIndex,
    totalCount,
    filteredCount: bookIndex.length,
    isUpdating,
    indexLoaded: queryHasAnswered(index),
    sourcesLoaded: queryHasAnswered(servers),
    hasSources: Boolean(servers.data?.length),
    activeFilterCount,
    hasActiveFilters: activeFilterCount > 0,
    allSources,
    ...setters,
  }
}
