import type { Columns } from './layout-library.ts'

/** Text that isn't cut into pages. All lengths are pixels, and those towards the chapter's end are positive. */
export type Scroller = {
  doc: Document
  /** Lines that run from top to bottom follow each other sideways. */
  sideways: boolean
  line: () => number
  /** What the view holds at once. */
  size: () => number
  /** How much of the chapter lies beyond what is shown. */
  room: (step: 1 | -1) => number
  by: (length: number) => void
}

const fading = 14
/** At the edges of the view, lines that scroll fade rather than being cut through. */
export function fadeLines(
  view: HTMLElement,
  text: Scroller | null,
  edges: { top: number; bottom: number },
): void {
  const { top, bottom } = edges
  view.style.maskImage =
    text && !text.sideways
      ? `linear-gradient(transparent ${top}px, #000 ${top + fading}px calc(100% - ${bottom + fading}px), transparent calc(100% - ${bottom}px))`
      : ''
}

export function openScroller(columns: Columns, doc: Document, sideways: boolean): Scroller {
  if (!sideways) {
    // where lines fade that go on beyond the view
    doc.body.style.paddingBlock = `${fading}px`
    // a swipe to the side must not move the lines as well
    doc.documentElement.style.touchAction = 'pan-y pinch-zoom'
  }
  // The library takes the first movement after each jump for a part of that, and would go back to where it led in the next
  // layout. What it moves itself, by however little, it remembers.
  let still: ReturnType<typeof setTimeout>
  columns.addEventListener('scroll', () => {
    clearTimeout(still)
    still = setTimeout(() => {
      if (columns.isConnected) void (columns.start > 0 ? columns.prev(0.01) : columns.next(0.01))
    }, 100)
  })

  /** The browser rounds where it stands, and small steps would add up to something else. */
  let exact = 0
  return {
    doc,
    sideways,
    line: () => parseFloat(doc.defaultView!.getComputedStyle(doc.body).lineHeight) || 24,
    size: () => columns.size,
    room(step) {
      const room = step > 0 ? columns.viewSize - columns.end : columns.start
      // the last fraction of a pixel is never reached
      return room > 2 ? room : 0
    },
    by(length) {
      const from = Math.abs(exact - columns.start) < 1 ? exact : columns.start
      exact = Math.max(0, Math.min(columns.viewSize - columns.size, from + length))
      columns.containerPosition = sideways ? -exact : exact
    },
  }
}
