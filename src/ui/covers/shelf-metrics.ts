import { defaultPreferences } from '#app/core/preferences/default-preferences.ts'
import {
  badgeClearanceForWidth,
  badgeGutterForWidth,
  badgeReachForWidth,
  coverHeightForWidth,
} from './cover-metrics.ts'

/** Up to this screen width, a density's number of books per row is used unchanged. */
const HOME_SHELF_REFERENCE_WIDTH = 430
const HOME_SHELF_SCREEN_HORIZONTAL_PADDING = 32
const MIN_THUMBNAIL_WIDTH = 44
const SHELF_CHROME_MAX_SCALE = 2

const SHELF_POSTER_DENSITY = {
  spacious: { visibleBooksPerRow: 2.2, gap: 28 },
  comfortable: { visibleBooksPerRow: 3.5, gap: 16 },
  compact: { visibleBooksPerRow: 5, gap: 12 },
}
export type HomeDensity = keyof typeof SHELF_POSTER_DENSITY

const SHELF_CHROME = {
  leadingInset: 8,
  trailingInset: 15,
  headingMinHeight: 38,
  headingToCardGap: 10,
  shelfRowGap: 26,
}
export type ShelfMetrics = (typeof SHELF_POSTER_DENSITY)[HomeDensity] & typeof SHELF_CHROME

function shelfChromeFor(fontScale: number): typeof SHELF_CHROME {
  const scale = Number.isFinite(fontScale) ? Math.min(Math.max(fontScale, 1), SHELF_CHROME_MAX_SCALE) : 1
  return {
    ...SHELF_CHROME,
    headingMinHeight: Math.round(SHELF_CHROME.headingMinHeight * scale),
    headingToCardGap: Math.round(SHELF_CHROME.headingToCardGap * scale),
    shelfRowGap: Math.round(SHELF_CHROME.shelfRowGap * scale),
  }
}

/** An unknown density counts as the default one. */
export function metricsFor(density: string | undefined, fontScale = 1): ShelfMetrics {
  const known =
    density && Object.hasOwn(SHELF_POSTER_DENSITY, density) ? density : defaultPreferences.home.density
  return { ...SHELF_POSTER_DENSITY[known as HomeDensity], ...shelfChromeFor(fontScale) }
}

/** Returns the largest cover with which the density's number of books fits on the screen. */
export function homeShelfCoverSize(screenWidth: number, density: string | undefined) {
  const metrics = metricsFor(density)
  // Wider screens show more books, not larger covers
  const books = metrics.visibleBooksPerRow * Math.max(1, screenWidth / HOME_SHELF_REFERENCE_WIDTH)
  const available = screenWidth - HOME_SHELF_SCREEN_HORIZONTAL_PADDING - metrics.leadingInset
  // The badges and shifted covers of two neighbours must not touch
  const gapBeside = (width: number) =>
    Math.max(metrics.gap, 2 * badgeReachForWidth(width) + badgeClearanceForWidth(width))
  const fits = (width: number) => (available + gapBeside(width)) / (width + gapBeside(width)) >= books

  let thumbnailWidth = Math.max(Math.floor(available), MIN_THUMBNAIL_WIDTH)
  while (thumbnailWidth > MIN_THUMBNAIL_WIDTH && !fits(thumbnailWidth)) thumbnailWidth--
  const gap = gapBeside(thumbnailWidth)
  return {
    thumbnailWidth,
    thumbnailHeight: coverHeightForWidth(thumbnailWidth),
    gap,
    snapInterval: thumbnailWidth + gap,
  }
}

/** Returns the padding of a shelf's content, minus the space that each cell already has for its badge. */
export function shelfContentInsets(
  metrics: Pick<ShelfMetrics, 'gap' | 'leadingInset' | 'trailingInset'>,
  cellOverhang: number,
  coverWidth: number,
) {
  const reach = Math.max(badgeReachForWidth(coverWidth) - cellOverhang, 0)
  return {
    gap: Math.max(metrics.gap - 2 * cellOverhang, 0),
    paddingLeft: Math.max(metrics.leadingInset - cellOverhang, reach),
    paddingRight: Math.max(metrics.trailingInset - cellOverhang, reach),
  }
}

/** Returns the scroll offsets at which the tiles of a row start. */
export function posterSnapOffsets(tileWidths: readonly number[], gap: number): number[] {
  let next = 0
  return tileWidths.map((width) => {
    const offset = next
    next += width + 2 * badgeGutterForWidth(width) + gap
    return offset
  })
}
