/** For plain lists: the first rows, rows in a batch, the pause between batches, and how many screens stay drawn. */
export const BOOK_GRID_PERF_PROPS = {
  initialNumToRender: 9,
  maxToRenderPerBatch: 4,
  updateCellsBatchingPeriod: 80,
  windowSize: 3,
  removeClippedSubviews: true,
}
export const BOOK_LIST_PERF_PROPS = {
  initialNumToRender: 12,
  maxToRenderPerBatch: 6,
  updateCellsBatchingPeriod: 80,
  windowSize: 4,
  removeClippedSubviews: true,
}
export const BOOK_SHELF_PERF_PROPS = {
  initialNumToRender: 6,
  maxToRenderPerBatch: 4,
  updateCellsBatchingPeriod: 50,
  windowSize: 5,
}
export const HOME_SHELVES_PERF_PROPS = {
  initialNumToRender: 3,
  maxToRenderPerBatch: 2,
  updateCellsBatchingPeriod: 50,
  windowSize: 4,
}

/** For recycling lists: how far beyond the visible area, in points, rows are drawn ahead. */
export const BOOK_GRID_FLASH_PROPS = { drawDistance: 500, recycleItems: true }
export const BOOK_LIST_FLASH_PROPS = { drawDistance: 600, recycleItems: true }
export const BOOK_SHELF_FLASH_PROPS = { drawDistance: 400, recycleItems: true }
