/** Settings for recycling lists: rows are rendered this many points beyond the visible area. */
export const BOOK_GRID_FLASH_PROPS = { drawDistance: 500, recycleItems: true }
export const BOOK_LIST_FLASH_PROPS = { drawDistance: 600, recycleItems: true }
