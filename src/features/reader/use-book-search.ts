import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { logger } from '#app/core/logging/logger.ts'
import { search } from '#app/core/native/native-player.ts'
import { isSameMention, matchSearchResult } from '#app/features/deep-view/indexing/position-index.ts'
import type { SearchPage, SearchSheetProps } from '#app/features/reader/chrome/search-sheet.tsx'
import { SHORTEST_QUERY } from '#app/features/reader/chrome/search-text.ts'
import { setVoduroUi } from '#app/features/reader/chrome/ui-visibility.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { ReaderPlace } from './use-reader-place.ts'

const TYPING_PAUSE_MS = 350

type SearchState = Pick<SearchSheetProps, 'query' | 'results' | 'activeIndex' | 'isSearching' | 'error'> & {
  results: Locator[]
}
const NO_SEARCH: SearchState = { query: '', results: [], activeIndex: 0, isSearching: false, error: null }

/** Search in the open book, and the way back from a jump to a place found elsewhere. */
export function useBookSearch(bookUuid: string, place: Pick<ReaderPlace, 'jumpTo' | 'latestReported'>) {
  const [isOpen, setIsOpen] = useState(false)
  const [page, setPage] = useState<SearchPage>('search')
  const [state, setState] = useState(NO_SEARCH)
  const [wayBack, setWayBack] = useState<Locator | null>(null)
  const [jumpTarget, setJumpTarget] = useState<Locator | null>(null)
  const [resultsByName] = useState(() => new Map<string, Locator[]>())
  /** The jump that a search may still refine. */
  const latestJump = useRef<Locator | null>(null)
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
    latestJump.current = null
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
    if (results[index]) place.jumpTo(results[index])
  }
  const step = (by: number) => {
    if (results.length) onResultSelect((activeIndex + by + results.length) % results.length)
  }
  const onDismiss = () => {
    setIsOpen(false)
    setPage('search')
    onQueryChange('')
  }
  const showTarget = (target: Locator) => {
    setJumpTarget(target)
    place.jumpTo(target)
  }
  /** Goes to a mention and marks it. The page before the first one is remembered for the way back. */
  async function visit(target: Locator, name: string) {
    const left = place.latestReported()
    const isFirst = !latestJump.current
    setWayBack((spot) => (isFirst || !spot ? left : spot))
    showTarget(target)
    latestJump.current = target
    // The stored place is approximate, while a search result is exact
    const found = resultsByName.get(name) ?? (await search(bookUuid, name).catch(() => null))
    if (!found) return
    resultsByName.set(name, found)
    const exact = matchSearchResult(target, found)
    if (exact && isSameMention(target, exact) && latestJump.current === target) showTarget(exact)
  }

  const marked = useMemo(() => {
    if (results.length && page === 'search')
      return { searchResults: results, activeSearchResultIndex: activeIndex }
    return jumpTarget && { searchResults: [jumpTarget], activeSearchResultIndex: 0 }
  }, [results, activeIndex, jumpTarget, page])
  return {
    open,
    sheet: isOpen
      ? {
          ...state,
          page,
          onPageChange: setPage,
          deepView: { bookUuid, onNavigate: visit },
          onQueryChange,
          onResultSelect,
          onPrevious: () => step(-1),
          onNext: () => step(1),
          onDismiss,
        }
      : null,
    marked,
    wayBack: page === 'search' ? wayBack : null,
    goBack: () => {
      latestJump.current = null
      if (wayBack) place.jumpTo(wayBack)
      setWayBack(null)
      setJumpTarget(null)
    },
  }
}
