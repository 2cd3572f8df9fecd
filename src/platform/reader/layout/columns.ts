import type { Size } from './page-size.ts'

/** How the text of a chapter flows. */
export type Flow = {
  /** Vertical text, whose pages are below each other, and which scrolls sideways. */
  vertical: boolean
  /** Scrolled and not divided into pages. */
  scrolled: boolean
  columns: number
  /** The maximum width of a column, including its margins. */
  maxColumnWidth: number
}
/** A page of flowing text, in whole pixels: over hundreds of pages, fractions would add up. */
export type Page = Size & {
  columns: number
  /** The distance between two columns. The page has half of it as a margin on each side. */
  gap: number
}

/** The maximum size of a page across its lines, in pixels. */
const MOST_ACROSS_LINES = 1600

export function pageIn(room: Size, { vertical, scrolled, columns, maxColumnWidth }: Flow): Page {
  const share = room.width < 500 ? 0.065 : 0.07
  if (scrolled) {
    const { width, height } = room
    return { width, height, columns: 1, gap: vertical ? 0 : Math.round(2 * share * width) }
  }
  if (vertical) {
    // The margins are beside the page: its columns are below each other, and WebKit repeats no padding for each of them
    const width = Math.min(MOST_ACROSS_LINES, room.width)
    return { width: width - 2 * Math.round(share * width), height: room.height, columns: 1, gap: 0 }
  }
  const most = Math.floor(Math.min(columns * maxColumnWidth, room.width * (1 - share)))
  // An even rest gives equal margins
  const width = most - ((room.width - most) % 2)
  const gap = Math.round((share / (1 - share)) * width)
  const height = Math.min(MOST_ACROSS_LINES, room.height)
  // A single column is as wide as the view, so that it isn't cut off while its page is turned
  if (columns === 1) return { width: room.width, height, columns, gap: room.width - width + gap }
  return { width, height, columns, gap }
}

const important = (rules: object) =>
  Object.entries(rules)
    .map(([name, value]) => `${name}: ${value} !important`)
    .join('; ')

/** The style sheet that cuts a chapter into pages, whatever the book's own styles say. */
export function pageRules(
  { width, height, columns, gap }: Page,
  { vertical, scrolled, maxColumnWidth }: Flow,
): string {
  const free = { 'max-width': 'none', 'max-height': 'none' }
  const root = {
    ...free,
    'min-width': 0,
    'min-height': 0,
    display: 'block',
    position: 'static',
    'box-sizing': 'border-box',
    margin: 0,
    border: 0,
    padding: 0,
    // WebKit moves all lines of a vertical paragraph that begins with a quotation mark, beyond the page's edge
    ...(vertical && { 'hanging-punctuation': 'none' }),
  }
  // Chromium takes a point in the root's own margins, or in the gap between its columns, for the chapter's beginning, and
  // would select back to there. So the margins are those of the body, which fills the columns.
  const beside = (space: string) => ({ 'padding-left': space, 'padding-right': space })
  if (scrolled) {
    const size = vertical ? { height: '100%', overflow: 'auto hidden' } : { overflow: 'hidden auto' }
    const margins = vertical ? {} : beside(`max(${gap / 2}px, (100% - ${maxColumnWidth}px) / 2)`)
    return `:root { ${important({ ...root, ...size })} }
:root > body { ${important({ ...free, margin: 'auto', ...margins })} }
.lectern-scrolls { max-block-size: none !important }`
  }
  const pictures = vertical ? { 'max-width': `${width}px` } : { 'max-height': `var(--room, ${height}px)` }
  // Keeps the last paragraph's margin within the body. Without padding it would be outside, and count as the root's own
  const closed = { 'padding-block-end': '1px' }
  const pageSize = vertical ? width : height
  return `:root { ${important({
    ...root,
    width: `${width}px`,
    height: `${height}px`,
    // WebKit makes no columns for a count of 1 with an automatic width
    columns: `${columns} 1px`,
    'column-gap': 0,
    'column-fill': 'auto',
    overflow: 'hidden',
  })} }
/* Screen readers turn the page by scrolling, which Firefox only allows where a person could scroll. Fingers would, and a
   mouse that selects text */
@supports (-moz-appearance: none) {
  @media not (any-pointer: coarse) {
    :root:not(:active) { ${important({ overflow: 'auto', 'scrollbar-width': 'none' })} }
  }
}
/* fills the rest of the last page, so that it can be turned to as a whole, and selections can end there */
lectern-end { ${important({
    display: 'block',
    clear: 'both',
    'block-size': `${columns * pageSize}px`,
  })} }
/* for Firefox, which ignores breaks: as high as a page, it only fits at the start of one. What follows lies over it */
lectern-break { ${important({
    display: 'block',
    clear: 'both',
    overflow: 'hidden',
    'pointer-events': 'none',
    'block-size': `${pageSize}px`,
    'margin-block': `0 ${-pageSize}px`,
  })} }
.lectern-second-column::before { content: ''; display: block; block-size: ${pageSize}px }
body { ${important({ ...free, margin: 0 })} }
:root > body { ${important({ ...beside(`${gap / 2}px`), ...closed })} }
img, svg, video { ${important({ ...pictures, 'object-fit': 'contain', 'break-inside': 'avoid', 'box-sizing': 'border-box' })} }`
}
