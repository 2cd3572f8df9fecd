import { clamp } from 'es-toolkit/math'
import { coverHeightForWidth, coverWidthForHeight } from '#app/ui/covers/cover-metrics.ts'
import { gridColumnsForWidth, gridCoverTargetWidth } from '#app/ui/layout/layout-metrics.ts'
import { wrappedLineCount } from './book-text.ts'

const ACCESSIBILITY_FONT_SCALE = 1.6
export const POSTER_CAPTION = { titleLines: 3, titleLineHeight: 16, authorLineHeight: 15, gap: 3 }
export const POSTER_TITLE_MIN_SCALE = 0.5
export const GRID_TITLE_LINES = 2
const GRID_COLUMN_GAP = 16
export const GRID_ROW_GAP = 18
const BOOK_GRID_HORIZONTAL_PADDING = GRID_COLUMN_GAP / 2
export const POSTER_META_TOP = 8
export const POSTER_META_GAP = 3
export const POSTER_GAP = 16
/** How much of the next poster is visible at accessibility text sizes. */
const POSTER_AX_PEEK = 40
/** The padding on each side of a screen of shelves. Shelves extend through it. */
export const SHELF_PAGE_PADDING = 16

const TITLE_CHAR_WIDTH = 13 * 0.56
const POSTERS_ACROSS = 2.25

const positiveOr = (value: number | null | undefined, fallback: number) =>
  value && Number.isFinite(value) && value > 0 ? value : fallback

export const isAccessibilityTextSize = (fontScale: number): boolean =>
  positiveOr(fontScale, 1) >= ACCESSIBILITY_FONT_SCALE
export const homeMarkScale = (fontScale: number): number => Math.max(1, positiveOr(fontScale, 1))
export const homeArtScale = (fontScale: number): number =>
  isAccessibilityTextSize(fontScale) ? 1.5 : Math.min(homeMarkScale(fontScale), 1.35)
export const homeMetaRowHeight = (fontScale: number): number => 18 * homeMarkScale(fontScale)

export function miniPlayerReserve(miniPlayerHeight: number | null | undefined, reserved: number): number {
  const height = positiveOr(miniPlayerHeight, 0)
  return height ? Math.max(reserved, Math.ceil(height) + 20) : reserved
}

type CaptionLines = { eyebrow?: boolean; author?: boolean }

export function posterCaptionHeight(
  fontScale: number,
  titleLines = POSTER_CAPTION.titleLines,
  { eyebrow = false, author = true }: CaptionLines = {},
): number {
  const { titleLineHeight, authorLineHeight, gap } = POSTER_CAPTION
  const lines = clamp(Math.round(titleLines) || 1, 1, POSTER_CAPTION.titleLines)
  const extraLines = Number(eyebrow) + Number(author)
  return Math.ceil(
    (lines * titleLineHeight + extraLines * (gap + authorLineHeight)) * positiveOr(fontScale, 1),
  )
}

/** Returns the height of everything under a grid cell's cover. */
export const homeCellTextHeight = (fontScale: number, titleLines = GRID_TITLE_LINES): number =>
  POSTER_META_TOP +
  homeMetaRowHeight(fontScale) +
  POSTER_META_GAP +
  posterCaptionHeight(fontScale, titleLines)

export const captionLineCount = (text: string, width: number, fontScale: number): number =>
  wrappedLineCount(text, Math.max(1, Math.floor(width / (TITLE_CHAR_WIDTH * positiveOr(fontScale, 1)))))

/** Returns the number of title lines that every poster of a shelf reserves, so that their captions line up. */
export const posterTitleLines = (titles: readonly string[], coverWidth: number, fontScale: number): number =>
  Math.min(
    POSTER_CAPTION.titleLines,
    Math.max(1, ...titles.map((title) => captionLineCount(title, coverWidth, fontScale))),
  )

function posterCoverWidth(contentWidth: number, leadingInset: number): number {
  const across = POSTERS_ACROSS * (contentWidth >= 600 ? contentWidth / 402 : 1)
  const room = Math.max(0, contentWidth - leadingInset) - POSTER_GAP * Math.floor(across)
  return Math.max(64, Math.floor(room / across))
}

export function posterShelfSizing({
  contentWidth,
  leadingInset,
  fontScale,
}: {
  contentWidth: number
  leadingInset: number
  fontScale: number
}) {
  const base = posterCoverWidth(contentWidth, leadingInset)
  const scaled = Math.round(base * homeArtScale(fontScale))
  if (!isAccessibilityTextSize(fontScale))
    return { coverWidth: scaled, cellWidth: scaled, wholeCaption: false }
  const room = Math.floor(contentWidth - SHELF_PAGE_PADDING - leadingInset - POSTER_GAP - POSTER_AX_PEEK)
  const cellWidth = Math.max(base, Math.min(440, room))
  return { coverWidth: Math.min(cellWidth, scaled), cellWidth, wholeCaption: true }
}

/**
 * Returns the largest cover that the height allows. If that is too small, the cover keeps its base size and the page
 * scrolls.
 */
export function centerStageCoverSize(stage: {
  screenWidth: number
  screenHeight: number
  stageTop: number
  belowCover: number
  bottomInset: number
  fontScale: number
  square: boolean
  miniPlayer: boolean
  miniPlayerHeight: number | null
}) {
  const { screenWidth, fontScale, square, miniPlayer } = stage
  const reserve = miniPlayer ? Math.max(72, Math.ceil(positiveOr(stage.miniPlayerHeight, 0))) + 12 : 0
  const available =
    stage.screenHeight - stage.stageTop - stage.belowCover - (stage.bottomInset + 16 + reserve)
  const base = (square ? 250 : 180) * homeArtScale(fontScale)
  const sized = (width: number, slack: number) => {
    const centerWidth = Math.round(width)
    const centerHeight = square ? centerWidth : coverHeightForWidth(centerWidth)
    return { centerWidth, centerHeight, fits: available + slack >= centerHeight }
  }
  if (isAccessibilityTextSize(fontScale)) return sized(Math.min(0.7 * screenWidth, base), 0)
  const fitted = square ? available : coverWidthForHeight(available)
  return sized(fitted < (miniPlayer ? 0.6 * base : base) ? base : Math.min(0.62 * screenWidth, fitted), 1)
}

export function bookGridGeometry(width: number, fontScale = 1) {
  const columns = gridColumnsForWidth(width, {
    itemWidth: gridCoverTargetWidth(width),
    padding: GRID_COLUMN_GAP,
    minGap: fontScale >= 1.3 ? 12 : 8,
  })
  const numColumns = Math.max(1, fontScale >= 1.5 ? columns - 1 : columns)
  const slotWidth = Math.max(0, width - 2 * BOOK_GRID_HORIZONTAL_PADDING) / numColumns
  const coverWidth = Math.max(44, Math.floor(slotWidth - GRID_COLUMN_GAP))
  return { numColumns, slotWidth, coverWidth, horizontalPadding: BOOK_GRID_HORIZONTAL_PADDING }
}
export type BookGridGeometry = ReturnType<typeof bookGridGeometry>
