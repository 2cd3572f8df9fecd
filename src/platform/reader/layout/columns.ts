import type { Size } from './page-size.ts'

/** How a chapter flows. */
export type Flow = {
  /** Lines from top to bottom: pages lie below each other then, and scrolled text goes sideways. */
  vertical: boolean
  /** One endless page. */
  scrolled: boolean
  columns: number
  /** The widest that a column may be, with the room beside it. */
  measure: number
}
/** A page of flowing text. All in whole pixels: over hundreds of pages, the smallest rest would add up. */
export type Page = Size & {
  columns: number
  /** Between two columns; each side of the page keeps half of it. */
  gap: number
}

/** Of a page, against the way that its lines run. */
const highest = 1600

export function pageIn(room: Size, { vertical, scrolled, columns, measure }: Flow): Page {
  const share = room.width < 500 ? 0.065 : 0.07
  if (vertical || scrolled) {
    const width = scrolled ? room.width : Math.min(highest, room.width)
    const gap = vertical && scrolled ? 0 : Math.round(2 * share * width)
    return { width, height: room.height, columns: 1, gap }
  }
  const most = Math.floor(Math.min(columns * measure, room.width * (1 - share)))
  // as much room on either side
  const width = most - ((room.width - most) % 2)
  const gap = Math.round((share / (1 - share)) * width)
  const height = Math.min(highest, room.height)
  // a single column goes to the very edge of the view as its page is turned, and is cut nowhere before
  if (columns === 1) return { width: room.width, height, columns, gap: room.width - width + gap }
  return { width, height, columns, gap }
}

const important = (rules: object) =>
  Object.entries(rules)
    .map(([name, value]) => `${name}: ${value} !important`)
    .join('; ')

/** What makes pages of a chapter, whatever its book says. */
export function pageRules(
  { width, height, columns, gap }: Page,
  { vertical, scrolled, measure }: Flow,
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
    padding: `0 ${gap / 2}px`,
  }
  if (scrolled) {
    const size = vertical ? { height: '100%', overflow: 'auto hidden' } : { overflow: 'hidden auto' }
    const widest = vertical ? 'none' : `${measure}px`
    return `:root { ${important({ ...root, ...size })} }
body { ${important({ ...free, margin: 'auto', 'max-width': widest })} }
.lectern-scrolls { max-block-size: none !important }`
  }
  const pictures = vertical
    ? { 'max-width': `${width - gap}px` }
    : { 'max-height': `var(--room, ${height}px)` }
  return `:root { ${important({
    ...root,
    width: `${width}px`,
    height: `${height}px`,
    columns: `${columns} auto`,
    'column-gap': `${vertical ? 0 : gap}px`,
    'column-fill': 'auto',
    overflow: 'hidden',
  })} }
/* so that the last page can be turned to as a whole, however little stands on it */
:root::after { ${important({
    content: "''",
    display: 'block',
    clear: 'both',
    'break-before': 'column',
    'block-size': `${columns * (vertical ? width - gap : height)}px`,
  })} }
body { ${important({ ...free, margin: 0 })} }
img, svg, video { ${important({ ...pictures, 'object-fit': 'contain', 'break-inside': 'avoid', 'box-sizing': 'border-box' })} }`
}
