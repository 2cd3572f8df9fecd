import { centredColumnGutter, PLAYER_COLUMN_MAX_WIDTH } from '#app/ui/layout/layout-metrics.ts'

/** Where the cover and the chapter list go, for the player's width and its body's height (0 until measured). */
export function playerLayout(facts: {
  width: number
  bodyHeight: number
  showsNowPlaying: boolean
  chaptersBeside: boolean
}) {
  const { width, bodyHeight, chaptersBeside } = facts
  const isFlat = bodyHeight > 0 && bodyHeight < 520 && width > bodyHeight * 1.6
  const sideCover = facts.showsNowPlaying && !chaptersBeside && isFlat
  const coverColumn = sideCover ? Math.round(Math.min(bodyHeight - 24, width * 0.42)) + 40 : 0
  const listWidth = chaptersBeside ? Math.min(420, Math.round(width * 0.42)) : 0
  const gutter = centredColumnGutter(
    width - coverColumn - (listWidth && listWidth + 16),
    PLAYER_COLUMN_MAX_WIDTH,
  )
  return { coverColumn, listWidth, gutter }
}
