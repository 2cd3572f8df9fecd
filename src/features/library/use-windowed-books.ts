import { useCallback, useEffect, useMemo, useState } from 'react'
import { shallowEqual } from 'react-redux'
import { useCoverPrefetch } from '#app/features/covers/use-cover-prefetch.ts'
import { useBookGridGeometry } from '#app/features/shelves/use-metrics.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { bookRecordEndpoints } from './book-endpoints.ts'
import { FIRST_WINDOW, pagesOfWindow, updateRowCache, windowAround } from './book-window.ts'

const NONE: readonly never[] = []

/** Runs one query per page: scrolling reads only the new pages, and the rows on screen stay the same objects. */
function usePageRows(pages: readonly (readonly string[])[]) {
  const dispatch = useAppDispatch()
  useEffect(() => {
    const reads = pages.map((uuids) =>
      dispatch(bookRecordEndpoints.endpoints.getBooksByUuids.initiate({ uuids })),
    )
    return () => {
      for (const read of reads) read.unsubscribe()
    }
  }, [dispatch, pages])
  const selectors = useMemo(
    () => pages.map((uuids) => bookRecordEndpoints.endpoints.getBooksByUuids.select({ uuids })),
    [pages],
  )
  const answers = useAppSelector((state) => selectors.map((select) => select(state).data), shallowEqual)
  return useMemo(() => answers.flatMap((rows) => rows ?? []), [answers])
}

/** Loads the rows around what is visible. `uuids` must keep its identity between renders: memoize it. */
export function useWindowedBooks(uuids: readonly string[] = NONE) {
  const [range, setRange] = useState(FIRST_WINDOW)
  const setVisibleRange = useCallback((first: number, end: number) => {
    const next = windowAround(first, end)
    setRange((last) => (last.start === next.start && last.end === next.end ? last : next))
  }, [])
  const fetched = usePageRows(useMemo(() => pagesOfWindow(uuids, range), [uuids, range]))
  useCoverPrefetch(fetched, useBookGridGeometry().coverWidth)

  // Updated during rendering, so that rows which have arrived are never drawn as skeletons for a frame.
  const [cache, setCache] = useState(() => ({
    fetched,
    uuids,
    range,
    rows: updateRowCache(new Map(), fetched, uuids, range),
  }))
  if (cache.fetched !== fetched || cache.uuids !== uuids || cache.range !== range) {
    setCache({ fetched, uuids, range, rows: updateRowCache(cache.rows, fetched, uuids, range) })
  }
  return { booksByUuid: cache.rows, setVisibleRange }
}
