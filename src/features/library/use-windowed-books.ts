import { useCallback, useMemo, useState } from 'react'
import { useCoverPrefetch } from '#app/features/covers/use-cover-prefetch.ts'
import { useBookGridGeometry } from '#app/features/shelves/use-metrics.ts'
import { useGetBooksByUuidsQuery } from './book-endpoints.ts'
import { FIRST_WINDOW, updateRowCache, windowAround } from './book-window.ts'

const NONE: readonly never[] = []

/** Loads the rows around what is visible. `uuids` must keep its identity between renders: memoize it. */
export function useWindowedBooks(uuids: readonly string[] = NONE) {
  const [range, setRange] = useState(FIRST_WINDOW)
  const setVisibleRange = useCallback((first: number, end: number) => {
    const next = windowAround(first, end)
    setRange((last) => (last.start === next.start && last.end === next.end ? last : next))
  }, [])
  const wanted = useMemo(() => uuids.slice(range.start, range.end), [uuids, range])
  const { data, isLoading } = useGetBooksByUuidsQuery({ uuids: wanted }, { skip: wanted.length === 0 })
  const fetched = data ?? NONE
  useCoverPrefetch(fetched, useBookGridGeometry().coverWidth)

  // Updated while rendering, so that rows which have arrived are never drawn as skeletons for a frame.
  const [cache, setCache] = useState(() => ({
    fetched,
    uuids,
    range,
    rows: updateRowCache(new Map(), fetched, uuids, range),
  }))
  if (cache.fetched !== fetched || cache.uuids !== uuids || cache.range !== range) {
    setCache({ fetched, uuids, range, rows: updateRowCache(cache.rows, fetched, uuids, range) })
  }
  return { booksByUuid: cache.rows, setVisibleRange, isLoading }
}
