import { animateToZero, type Motion } from './animation.ts'
import type { Pane } from '#app/platform/reader/layout/pane.ts'

type Step = 1 | -1
type Needs = {
  direction: 'ltr' | 'rtl'
  current: () => Pane | undefined
  /** The pane that paging reaches next, if it is open already. */
  neighbour: (step: Step) => Pane | undefined
  /** Opens that pane, however long it takes. Returns false at an end of the book. */
  openNeighbour: (step: Step) => boolean
  /** Makes that pane the current one, at its first or last page. Resolves to false at an end of the book. */
  enterNeighbour: (step: Step) => Promise<boolean>
  /** Called when a movement has ended: panes that can't be seen any more may be closed. */
  onRest: () => void
}

/** Lines that stay on the screen when scrolled text moves on by a screen, for the eye to go on from. */
const LINES_KEPT = 2

const withinOnePage = (pages: number) => Math.max(-1, Math.min(1, pages))

/**
 * Turns pages. The new page counts at once, and only the picture is animated, so quick turns never wait for each other.
 * `offset` is how far the picture still is from the page that counts: in pages, positive towards the end of the book.
 * Scrolled text can rest anywhere between two chapters.
 */
export function pageTurner({ direction, current, neighbour, openNeighbour, enterNeighbour, onRest }: Needs) {
  const side = direction === 'rtl' ? -1 : 1
  let offset = 0
  let motion: Motion | undefined
  let isEntering = false
  /** The pane that is shown beside the current one. */
  let beside: Pane | undefined
  /** How far scrolled text has yet to go, in pixels. */
  let scrollPending = 0

  /** Moves a pane's element by so many pages, in the direction in which its text goes on. */
  const shiftElement = (pane: Pane, pages: number) => {
    const { scroller } = current()!
    const shift =
      scroller && !scroller.sideways ? `translateY(${pages * 100}%)` : `translateX(${pages * side * 100}%)`
    pane.element.style.transform = pages ? shift : ''
  }
  function draw(next: number) {
    const pane = current()
    if (!pane) return
    offset = next
    const step = offset < 0 ? -1 : 1
    const isWithinPane = offset !== 0 && pane.canTurn(step)
    const other = offset && !isWithinPane ? neighbour(step) : undefined
    // after a swipe into it, the pane beside is the current one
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
      // pages of vertical text lie below each other, and there is nothing beyond the book's ends: the page only gives a little
    } else shiftElement(pane, -offset * 0.12)
  }
  const stopMotion = () => {
    motion?.stop()
    motion = undefined
    scrollPending = 0
  }
  /** Animates the picture to the page that counts. */
  const animateToPage = () => {
    stopMotion()
    motion = animateToZero(offset, draw, () => {
      motion = undefined
      onRest()
    })
  }
  /** After the page that counts has changed, while the picture still shows the one before. */
  const followTurn = (step: Step) => {
    offset = withinOnePage(offset - step)
    animateToPage()
  }

  /** Moves scrolled text, over the end of a chapter too. Returns false where the book ends. */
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
    // back in the chapter that it came from, the text goes on there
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

  /** Goes on in the next pane. Resolves to false where the book ends. */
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
        // some of the chapter has yet to come into view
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
    /** Moves scrolled text at once. Returns false where the book ends. */
    scrollBy(length: number) {
      stopMotion()
      return scrollBy(length)
    },
    scrollSmoothlyBy: (length: number) => scrollSmoothlyBy(length),
    /** The picture follows a finger. */
    drag(pages: number) {
      stopMotion()
      draw(withinOnePage(pages))
    },
    offset: () => offset,
    animateToPage,
    /** Ends every motion at once, before the view goes elsewhere. */
    stop() {
      stopMotion()
      draw(0)
    },
  }
}
