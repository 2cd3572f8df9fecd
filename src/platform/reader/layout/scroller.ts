import type { TextStrip } from './text-strip.ts'

/** Text that is scrolled. All lengths are pixels, and positive towards the chapter's end. */
export type Scroller = {
  doc: Document
  /** Vertical text scrolls sideways. */
  sideways: boolean
  lineHeight: () => number
  /** The size of the view in the scrolling direction. */
  size: () => number
  /** Returns how much of the chapter remains in that direction. */
  remaining: (step: 1 | -1) => number
  scrollBy: (length: number) => void
}

const fading = 14
/** Makes lines fade at the edges of the view, so that none is cut in half. */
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
    // Space for the fading lines; pages with only pictures continue without a gap
    if (doc.body.textContent.trim()) doc.body.style.paddingBlock = `${fading}px`
    else for (const drawing of doc.images) drawing.style.verticalAlign = 'top'
    // A horizontal swipe must not move the lines as well
    doc.documentElement.style.touchAction = 'pan-y pinch-zoom'
  }
  /** The browser rounds its scroll position, so many small steps would add up to a wrong one. */
  let exact = 0
  return {
    doc,
    sideways,
    lineHeight: () => parseFloat(doc.defaultView!.getComputedStyle(doc.body).lineHeight) || 24,
    size,
    remaining(step) {
      const room = step > 0 ? strip.end() - strip.start() - size() : strip.start()
      // The last fraction of a pixel can't be reached
      return room > 2 ? room : 0
    },
    scrollBy(length) {
      const from = Math.abs(exact - strip.start()) < 1 ? exact : strip.start()
      exact = Math.max(0, Math.min(strip.end() - size(), from + length))
      strip.moveTo(exact)
    },
  }
}
