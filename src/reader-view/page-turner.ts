import { glide, type Glide } from './glide.ts'
import type { Pane } from './pane.ts'

type Needs = {
  direction: 'ltr' | 'rtl'
  current: () => Pane | undefined
  /** The pane that paging reaches next, if it stands ready. */
  neighbour: (step: 1 | -1) => Pane | undefined
  /** Makes the next stretch the current one, with its first or last page; false at an end of the book. */
  enter: (step: 1 | -1) => Promise<boolean>
  /** Something is calm again: panes that can't be seen any more may go. */
  rested: () => void
}

/**
 * Turns pages so that the new one counts at once and only the picture follows: fast turns never wait for each other.
 * `offset` is how far the picture still is from the page that counts, in pages, and towards the end of the book.
 */
export function pageTurner({ direction, current, neighbour, enter, rested }: Needs) {
  const side = direction === 'rtl' ? -1 : 1
  let offset = 0
  let motion: Glide | undefined
  let entering = false
  /** Where a pane lies beside the current one. */
  let beside: Pane | undefined

  const place = (pane: Pane, pages: number) => {
    pane.element.style.transform = pages ? `translateX(${pages * side * 100}%)` : ''
  }
  function draw(next: number) {
    const pane = current()
    if (!pane) return
    offset = next
    const step = offset < 0 ? -1 : 1
    const within = offset !== 0 && pane.canTurn(step)
    const other = offset && !within ? neighbour(step) : undefined
    // once a swipe has led into it, it is the current one itself
    if (beside && beside !== other && beside !== pane) {
      beside.element.style.visibility = 'hidden'
      place(beside, 0)
    }
    beside = other
    if (within && pane.shift) {
      place(pane, 0)
      pane.shift(offset)
      return
    }
    pane.shift?.(0)
    if (other) {
      other.element.style.visibility = 'visible'
      place(other, step - offset)
      place(pane, -offset)
      // pages of vertical text lie below each other, and beyond the book's ends there is none: a hint of movement must do
    } else place(pane, -offset * 0.12)
  }
  const rest = () => {
    motion?.stop()
    motion = glide(offset, draw, () => {
      motion = undefined
      rested()
    })
  }
  /** The picture still shows the page before. */
  const moved = (step: 1 | -1) => {
    offset = Math.max(-1, Math.min(1, offset - step))
    rest()
  }

  return {
    /** Answers whether there was a page to turn to. */
    async turn(step: 1 | -1): Promise<boolean> {
      const pane = current()
      if (!pane || entering) return true
      motion?.stop()
      if (pane.turn(step)) {
        if (pane.stretch.scrolled) rested()
        else moved(step)
        return true
      }
      const ready = neighbour(step) !== undefined
      entering = true
      try {
        if (!(await enter(step))) {
          rest()
          return false
        }
      } finally {
        entering = false
      }
      if (ready) moved(step)
      else {
        draw(0)
        rested()
      }
      return true
    },
    /** The picture follows a finger. */
    drag(pages: number) {
      motion?.stop()
      draw(Math.max(-1, Math.min(1, pages)))
    },
    offset: () => offset,
    rest,
    /** Ends every motion at once, before the view goes elsewhere. */
    still() {
      motion?.stop()
      motion = undefined
      draw(0)
    },
  }
}
