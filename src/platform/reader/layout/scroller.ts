import type { TextStrip } from './text-strip.ts'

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

export function openScroller(
  doc: Document,
  strip: TextStrip,
  { sideways, size }: Pick<Scroller, 'sideways' | 'size'>,
): Scroller {
  if (!sideways) {
    // where lines fade that go on beyond the view; drawn strips go on without a gap
    if (doc.body.textContent.trim()) doc.body.style.paddingBlock = `${fading}px`
    else for (const drawing of doc.images) drawing.style.verticalAlign = 'top'
    // a swipe to the side must not move the lines as well
    doc.documentElement.style.touchAction = 'pan-y pinch-zoom'
  }
  /** The browser rounds where it stands, and small steps would add up to something else. */
  let exact = 0
  return {
    doc,
    sideways,
    line: () => parseFloat(doc.defaultView!.getComputedStyle(doc.body).lineHeight) || 24,
    size,
    room(step) {
      const room = step > 0 ? strip.end() - strip.start() - size() : strip.start()
      // the last fraction of a pixel is never reached
      return room > 2 ? room : 0
    },
    by(length) {
      const from = Math.abs(exact - strip.start()) < 1 ? exact : strip.start()
      exact = Math.max(0, Math.min(strip.end() - size(), from + length))
      strip.moveTo(exact)
    },
  }
}
