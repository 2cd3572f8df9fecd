/** For recycling lists: how far beyond the visible area, in points, rows are drawn ahead. */
export const BOOK_GRID_FLASH_PROPS = { drawDistance: 500, recycleItems: true }
export const BOOK_LIST_FLASH_PROPS = { drawDistance: 600, recycleItems: true }
