import type { Pane } from '#app/platform/reader/layout/pane.ts'
import { animateToZero, type Motion } from './animation.ts'

type Step = 1 | -1
type Needs = {
  direction: 'ltr' | 'rtl'
  current: () => Pane | undefined
  /** Returns the next pane in this direction, if it is already open. */
  neighbour: (step: Step) => Pane | undefined
  /** Starts to open that pane. Returns false at the end of the book. */
  openNeighbour: (step: Step) => boolean
  /** Makes that pane the current one, at its first or last page. Resolves to false at the end of the book. */
  enterNeighbour: (step: Step) => Promise<boolean>
  /** Called after a movement, when panes that are no longer visible may be closed. */
  onRest: () => void
}

/** How many lines stay visible when text is scrolled by a screen, as an orientation for the eye. */
const LINES_KEPT = 2

const withinOnePage = (pages: number) => Math.max(-1, Math.min(1, pages))

/**
 * Turns pages. The new page is the current one at once and only its movement is animated, so quick turns never wait for
 * each other. `offset` is the distance of the displayed image from the current page, in pages, positive towards the end
 * of the book. Scrolled text can stop anywhere between two chapters.
 */
export function pageTurner({ direction, current, neighbour, openNeighbour, enterNeighbour, onRest }: Needs) {
  const side = direction === 'rtl' ? -1 : 1
  let offset = 0
  let motion: Motion | undefined
  let isEntering = false
  /** The pane that is visible beside the current one. */
  let beside: Pane | undefined
  /** The remaining distance of scrolled text in pixels. */
  let scrollPending = 0

  /** Moves a pane's element by this many pages, in the direction of its text. */
  const shiftElement = (pane: Pane, pages: number) => {
    const { scroller } = current()!
    const shift =
      scroller && !scroller.sideways ? `translateY(${pages * 100}%)` : `translateX(${pages * side * 100}%)`
    pane.element.style.transform = pages ? shift : ''
    // Only while it moves: the browser would never draw it again, although its screen may have been between two pixels
    pane.element.style.willChange = pages ? 'transform' : ''
  }
  function draw(next: number) {
    const pane = current()
    if (!pane) return
    offset = next
    const step = offset < 0 ? -1 : 1
    const isWithinPane = offset !== 0 && pane.canTurn(step)
    const other = offset && !isWithinPane ? neighbour(step) : undefined
    // After a swipe, the neighbouring pane becomes the current one
    if (beside && beside !== other && beside !== pane) {
      beside.element.style.visibility = 'hidden'
      beside.element.inert = true
      shiftElement(beside, 0)
    }
    beside = other
    if (isWithinPane && pane.shift) {
      shiftElement(pane, 0)
      pane.shift(offset)
      return
    }
    pane.shift?.(0)
    if (other) {
      other.element.style.visibility = 'visible'
      other.element.inert = false
      shiftElement(other, step - offset)
      shiftElement(pane, -offset)
      // Pages of vertical text are below each other, and there is nothing beyond the ends of the book: the page only
      // moves a little
    } else shiftElement(pane, -offset * 0.12)
  }
  const stopMotion = () => {
    motion?.stop()
    motion = undefined
    scrollPending = 0
  }
  /** Animates the displayed image to the current page. */
  const animateToPage = () => {
    stopMotion()
    motion = animateToZero(offset, draw, () => {
      motion = undefined
      onRest()
    })
  }
  /** Called after the current page has changed, while the previous one is still displayed. */
  const followTurn = (step: Step) => {
    offset = withinOnePage(offset - step)
    animateToPage()
  }

  /** Scrolls the text, even beyond the end of a chapter. Returns false at the end of the book. */
  function scrollBy(length: number): boolean {
    const text = current()?.scroller
    if (!text || isEntering) return text !== undefined
    const step = length < 0 ? -1 : 1
    if (!offset && text.remaining(step)) {
      text.scrollBy(length)
      return true
    }
    if (!offset && !neighbour(step)) return openNeighbour(step)
    const next = offset + length / text.size()
    // Back in the previous chapter, the text continues there
    draw(offset * next < 0 ? 0 : withinOnePage(next))
    if (Math.abs(offset) === 1) void enter(step)
    return true
  }
  function scrollSmoothlyBy(length: number, scroll: (length: number) => void = scrollBy) {
    scrollPending += length
    motion?.stop()
    motion = animateToZero(
      scrollPending,
      (left) => {
        scroll(scrollPending - left)
        scrollPending = left
      },
      () => (motion = undefined),
    )
  }

  /** Continues in the next pane. Resolves to false at the end of the book. */
  async function enter(step: Step): Promise<boolean> {
    const pane = current()!
    const wasOpen = neighbour(step) !== undefined
    isEntering = true
    try {
      if (!(await enterNeighbour(step))) {
        animateToPage()
        return false
      }
    } finally {
      isEntering = false
    }
    shiftElement(pane, 0)
    if (wasOpen) followTurn(step)
    else {
      draw(0)
      onRest()
    }
    return true
  }

  return {
    /** Resolves to false when there was no page to turn to. */
    async turn(step: Step): Promise<boolean> {
      const pane = current()
      if (!pane || isEntering) return true
      const text = pane.scroller
      if (text && offset * step < 0) {
        // A part of the chapter isn't visible yet
        animateToPage()
        return true
      }
      const remaining = text?.remaining(step)
      if (text && remaining) {
        const screen = Math.max(text.size() / 2, text.size() - LINES_KEPT * text.lineHeight())
        scrollSmoothlyBy(step * Math.min(remaining, screen), text.scrollBy)
        return true
      }
      stopMotion()
      if (!text && pane.turn(step)) {
        followTurn(step)
        return true
      }
      return enter(step)
    },
    /** Scrolls the text without an animation. Returns false at the end of the book. */
    scrollBy(length: number) {
      stopMotion()
      return scrollBy(length)
    },
    scrollSmoothlyBy: (length: number) => scrollSmoothlyBy(length),
    /** Moves the page with a finger. */
    drag(pages: number) {
      stopMotion()
      draw(withinOnePage(pages))
    },
    offset: () => offset,
    animateToPage,
    /** Ends every movement, before the view goes elsewhere. */
    stop() {
      stopMotion()
      draw(0)
    },
  }
}
