import { useDeferredValue } from 'react'
import { IS_ANDROID } from '#app/platform/system.ts'

/** Long lists have a strip of letters at their end, which jumps to a letter. */
export const HAS_ALPHABET_STRIP = !IS_ANDROID

/**
 * For the `style` of every `LegendList`. Without the width, a list keeps that of its rows when its window is made much
 * narrower.
 */
export const LIST_STYLE = { flex: 1, width: 'auto' } as const

/** Settings for recycling lists: rows are rendered this many points beyond the visible area. */
export const BOOK_GRID_FLASH_PROPS = { drawDistance: 500, recycleItems: true }
export const BOOK_LIST_FLASH_PROPS = { drawDistance: 600, recycleItems: true }

const FIRST_ROWS = 50

/**
 * Properties for a `LegendList`, which computes the positions of all its rows before it draws any. So for the first frame
 * it gets only a few rows, and draws none beyond the visible area.
 */
export function useLongList<Row>(data: readonly Row[], drawDistance: number) {
  const isFirstFrameDrawn = useDeferredValue(true, false)
  // The list notices a new distance only together with new rows
  return isFirstFrameDrawn || data.length <= FIRST_ROWS
    ? { data, drawDistance }
    : { data: data.slice(0, FIRST_ROWS), drawDistance: 0 }
}
