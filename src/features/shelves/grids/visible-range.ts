import type { LegendListRef } from '@legendapp/list/react-native'
import { type RefObject, useCallback, useEffect, useRef } from 'react'

export type VisibleRangeListener = (first: number, end: number) => void

/** Returns a list's `onViewableItemsChanged`, which reports the lowest position and one past the highest. */
export const useVisibleRangeReport = (report: VisibleRangeListener) =>
  useCallback(
    ({ viewableItems }: { viewableItems: readonly { index: number | null }[] }) => {
      const positions = viewableItems.map(({ index }) => index).filter((index) => index !== null)
      if (positions.length) report(Math.min(...positions), Math.max(...positions) + 1)
    },
    [report],
  )

/**
 * Scrolls to the best matches, at the top, when the search changes: the search field is visible at any scroll position.
 */
export function useScrollToTopOnSearch(
  list: RefObject<LegendListRef | null>,
  query: string | undefined,
): void {
  const last = useRef(query)
  useEffect(() => {
    if (last.current !== query) void list.current?.scrollToOffset({ offset: 0, animated: false })
    last.current = query
  }, [list, query])
}
