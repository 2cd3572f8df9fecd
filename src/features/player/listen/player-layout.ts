import { centredColumnGutter, PLAYER_COLUMN_MAX_WIDTH } from '#app/ui/layout/layout-metrics.ts'

/** The controls are never narrower than this, nor lower: then the player scrolls. */
const CONTROLS_WIDTH = 300
export const CONTROLS_HEIGHT = 244
/** Narrower than this, the cover beside the controls is left out. */
const SMALLEST_COVER = 100

/**
 * Where the cover and the chapter list go, for the player's width and its body's height (0 until measured). In low windows,
 * such as those of an enlarged page, the controls are closer together.
 */
export function playerLayout(facts: {
  width: number
  bodyHeight: number
  showsNowPlaying: boolean
  chaptersBeside: boolean
}) {
  const { width, bodyHeight, chaptersBeside } = facts
  const isFlat = bodyHeight > 0 && bodyHeight < 520 && width > bodyHeight * 1.6
  const sideCover = facts.showsNowPlaying && !chaptersBeside && isFlat
  const cover = Math.round(Math.min(bodyHeight - 24, width * 0.42, width - 80 - CONTROLS_WIDTH))
  const coverColumn = sideCover && cover >= SMALLEST_COVER ? cover + 40 : 0
  const listWidth = chaptersBeside ? Math.min(420, Math.round(width * 0.42)) : 0
  const gutter = centredColumnGutter(
    width - coverColumn - (listWidth && listWidth + 16),
    PLAYER_COLUMN_MAX_WIDTH,
  )
  return { coverColumn, listWidth, gutter, isLow: bodyHeight > 0 && bodyHeight < 330 }
}
