import { badgeClearanceForWidth, badgeReachForWidth, coverHeightForWidth } from './cover-metrics.ts'

/** Wider screens show more books, not larger covers. */
const HOME_SHELF_REFERENCE_WIDTH = 430
const HOME_SHELF_SCREEN_HORIZONTAL_PADDING = 32
const MIN_THUMBNAIL_WIDTH = 44
const SHELF_CHROME_MAX_SCALE = 2

/** Shelves have one density, whatever an older version stored. */
const SHELF_POSTER_DENSITY = { visibleBooksPerRow: 2.2, gap: 28 }

const SHELF_CHROME = {
  leadingInset: 8,
  trailingInset: 15,
  headingMinHeight: 38,
  headingToCardGap: 10,
  shelfRowGap: 26,
}
export type ShelfMetrics = typeof SHELF_POSTER_DENSITY & typeof SHELF_CHROME

function shelfChromeFor(fontScale: number): typeof SHELF_CHROME {
  const scale = Number.isFinite(fontScale) ? Math.min(Math.max(fontScale, 1), SHELF_CHROME_MAX_SCALE) : 1
  return {
    ...SHELF_CHROME,
    headingMinHeight: Math.round(SHELF_CHROME.headingMinHeight * scale),
    headingToCardGap: Math.round(SHELF_CHROME.headingToCardGap * scale),
    shelfRowGap: Math.round(SHELF_CHROME.shelfRowGap * scale),
  }
}

export const metricsFor = (fontScale: number): ShelfMetrics => ({
  ...SHELF_POSTER_DENSITY,
  ...shelfChromeFor(fontScale),
})

/** Returns the largest cover with which the usual number of books fits on the screen. */
export function homeShelfCoverSize(screenWidth: number) {
  const books =
    SHELF_POSTER_DENSITY.visibleBooksPerRow * Math.max(1, screenWidth / HOME_SHELF_REFERENCE_WIDTH)
  const available = screenWidth - HOME_SHELF_SCREEN_HORIZONTAL_PADDING - SHELF_CHROME.leadingInset
  // The badges and shifted covers of two neighbours must not touch
  const gapBeside = (width: number) =>
    Math.max(SHELF_POSTER_DENSITY.gap, 2 * badgeReachForWidth(width) + badgeClearanceForWidth(width))
  const fits = (width: number) => (available + gapBeside(width)) / (width + gapBeside(width)) >= books

  let thumbnailWidth = Math.max(Math.floor(available), MIN_THUMBNAIL_WIDTH)
  while (thumbnailWidth > MIN_THUMBNAIL_WIDTH && !fits(thumbnailWidth)) thumbnailWidth--
  return {
    thumbnailWidth,
    thumbnailHeight: coverHeightForWidth(thumbnailWidth),
    gap: gapBeside(thumbnailWidth),
  }
}
