export const THEME_TILE_GAP = 12
const THEME_TILE_MIN_COLUMNS = 3
const THEME_TILE_MAX_WIDTH = 150
const THEME_TILE_ASPECT = 4 / 3

export function themeTileLayout(availableWidth: number) {
  const width = Number.isFinite(availableWidth) ? Math.max(0, Math.floor(availableWidth)) : 0
  const columns = Math.max(
    THEME_TILE_MIN_COLUMNS,
    Math.ceil((width + THEME_TILE_GAP) / (THEME_TILE_MAX_WIDTH + THEME_TILE_GAP)),
  )
  const tileWidth = Math.max(0, Math.floor((width - THEME_TILE_GAP * (columns - 1)) / columns))
  return { columns, tileWidth, tileHeight: Math.round(tileWidth * THEME_TILE_ASPECT) }
}
