import { useCallback, useEffect, useMemo, useState } from 'react'
import { logger } from '#app/core/logging/logger.ts'
import type { SearchSheetProps } from '#app/features/reader/chrome/search-sheet.tsx'
import { setVoduroUi } from '#app/features/reader/chrome/ui-visibility.ts'
import { errorText } from '#app/lib/error-text.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { ReaderPlace } from './use-reader-place.ts'
import { search } from '#app/core/native/storyteller.ts'

const TYPING_PAUSE_MS = 350
const SHORTEST_QUERY = 2

type SearchState = Pick<SearchSheetProps, 'query' | 'results' | 'activeIndex' | 'isSearching' | 'error'> & {
  results: Locator[]
}
const NO_SEARCH: SearchState = { query: '', results: [], activeIndex: 0, isSearching: false, error: null }

/** Search in the open book, and the way back from a jump to a place found elsewhere. */
export function useBookSearch(
  bookUuid: string,
  place: Pick<ReaderPlace, 'moveTo' | 'jumpTo' | 'latestReported'>,
) {
  const [isOpen, setIsOpen] = useState(false)
  const [state, setState] = useState(NO_SEARCH)
  const [wayBack, setWayBack] = useState<Locator | null>(null)
  const [jumpTarget, setJumpTarget] = useState<Locator | null>(null)
  const { query, results, activeIndex, isSearching } = state

  useEffect(() => {
    if (!isSearching) return
    // A slow answer must not replace that of a later query
    let superseded = false
    const finish = (outcome: Partial<SearchState>) => {
      if (!superseded) setState({ ...NO_SEARCH, query, ...outcome })
    }
    const timer = setTimeout(async () => {
      try {
        finish({ results: await search(bookUuid, query.trim()) })
      } catch (failure) {
        const error = errorText(failure)
        logger.warn('[Search] failed:', error)
        finish({ error })
      }
    }, TYPING_PAUSE_MS)
    return () => {
      superseded = true
      clearTimeout(timer)
    }
  }, [bookUuid, query, isSearching])

  const onQueryChange = useCallback((text: string) => {
    setJumpTarget(null)
    setState({ ...NO_SEARCH, query: text, isSearching: text.trim().length >= SHORTEST_QUERY })
  }, [])
  const open = useCallback(
    (text?: string) => {
      setIsOpen(true)
      setVoduroUi(true)
      if (text) onQueryChange(text)
    },
    [onQueryChange],
  )
  const onResultSelect = (index: number) => {
    setState((now) => ({ ...now, activeIndex: index }))
    if (results[index]) place.moveTo(results[index])
  }
  const step = (by: number) => {
    if (results.length) onResultSelect((activeIndex + by + results.length) % results.length)
  }
  const onDismiss = () => {
    setIsOpen(false)
    onQueryChange('')
  }

  const marked = useMemo(() => {
    if (results.length) return { searchResults: results, activeSearchResultIndex: activeIndex }
    return jumpTarget && { searchResults: [jumpTarget], activeSearchResultIndex: 0 }
  }, [results, activeIndex, jumpTarget])
  return {
    open,
    sheet: isOpen
      ? {
          ...state,
          onQueryChange,
          onResultSelect,
          onPrevious: () => step(-1),
          onNext: () => step(1),
          onDismiss,
        }
      : null,
    marked,
    wayBack,
    /** Shows a place, marked, and remembers the page that is left for it. */
    visit(target: Locator) {
      setWayBack(place.latestReported())
      setJumpTarget(target)
      place.jumpTo(target)
    },
    goBack: () => {
      if (wayBack) place.jumpTo(wayBack)
      setWayBack(null)
      setJumpTarget(null)
    },
  }
}
