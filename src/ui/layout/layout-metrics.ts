const CONTENT_COLUMN_MAX_WIDTH = 700
export const PLAYER_COLUMN_MAX_WIDTH = 560
const COVER_WIDTH_MIN = 96
const COVER_WIDTH_MAX = 152

const NARROW = 440
const WIDE = 1032
/** Returns a value between `least` for narrow and `most` for wide windows. */
function growing(width: number, least: number, most: number) {
  if (width <= NARROW) return least
  if (width >= WIDE) return most
  return least + ((most - least) * (width - NARROW)) / (WIDE - NARROW)
}

export const centredColumnGutter = (width: number, column: number) =>
  Math.max(0, Math.round((width - column) / 2))
export const contentSidePadding = (width: number) => centredColumnGutter(width, CONTENT_COLUMN_MAX_WIDTH)
export const gridCoverTargetWidth = (width: number) => growing(width, COVER_WIDTH_MIN, COVER_WIDTH_MAX)
export const heroCoverMaxHeight = (width: number) => Math.round(growing(width, 265, 380))
export const gridColumnsForWidth = (
  width: number,
  { itemWidth, padding, minGap }: { itemWidth: number; padding: number; minGap: number },
) => Math.max(1, Math.floor((width - padding - minGap) / (itemWidth + minGap)))
