import { chunk } from 'es-toolkit/array'

const WINDOW_PAGE_SIZE = 30
const WINDOW_OVERSCAN = 30
const WINDOW_CACHE_MAX_ROWS = 400
const WINDOW_EVICTION_MARGIN = 120

/** The positions whose rows are loaded. `end` is exclusive and may lie beyond the list. */
export type BookWindow = { start: number; end: number }

export const FIRST_WINDOW: BookWindow = { start: 0, end: WINDOW_PAGE_SIZE }

/** Rounds outward to whole pages, so that a small scroll asks for no new rows. */
export const windowAround = (first: number, end: number): BookWindow => ({
  start: Math.max(0, Math.floor((first - WINDOW_OVERSCAN) / WINDOW_PAGE_SIZE) * WINDOW_PAGE_SIZE),
  end: Math.ceil((end + WINDOW_OVERSCAN) / WINDOW_PAGE_SIZE) * WINDOW_PAGE_SIZE,
})

/** Returns the window's uuids in pages. The page above the visible ones comes last. */
export function pagesOfWindow(uuids: readonly string[], { start, end }: BookWindow): string[][] {
  const pages = chunk(uuids.slice(start, end), WINDOW_PAGE_SIZE)
  return start > 0 ? [...pages.slice(1), ...pages.slice(0, 1)] : pages
}

/** Returns a new cache with the fetched rows, trimmed to the window when it is too big. */
export function updateRowCache<Row extends { uuid: string }>(
  cache: ReadonlyMap<string, Row>,
  fetched: readonly Row[],
  uuids: readonly string[],
  { start, end }: BookWindow,
): Map<string, Row> {
  const rows = new Map(cache)
  for (const row of fetched) rows.set(row.uuid, row)
  if (rows.size <= WINDOW_CACHE_MAX_ROWS) return rows
  const near = new Set(
    uuids.slice(Math.max(0, start - WINDOW_EVICTION_MARGIN), end + WINDOW_EVICTION_MARGIN + 1),
  )
  return new Map([...rows].filter(([uuid]) => near.has(uuid)))
}
