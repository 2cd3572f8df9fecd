import { glide, type Glide } from './glide.ts'
import type { Pane } from '#app/platform/reader/layout/pane.ts'

type Needs = {
  direction: 'ltr' | 'rtl'
  current: () => Pane | undefined
  /** The pane that paging reaches next, if it stands ready. */
  neighbour: (step: 1 | -1) => Pane | undefined
  /** Has it made ready, whatever it costs; false at an end of the book. */
  want: (step: 1 | -1) => boolean
  /** Makes the next stretch the current one, with its first or last page; false at an end of the book. */
  enter: (step: 1 | -1) => Promise<boolean>
  /** Something is calm again: panes that can't be seen any more may go. */
  rested: () => void
}

/** Of a screen of text: what stays when it moves on, for the eye to go on from. */
const linesThatStay = 2

/**
 * Turns pages so that the new one counts at once and only the picture follows: fast turns never wait for each other.
 * `offset` is how far the picture still is from the page that counts, in pages, and towards the end of the book. Text that
 * isn't cut into pages can rest anywhere between two chapters, so that no line is lost to who reads only near the top.
 */
export function pageTurner({ direction, current, neighbour, want, enter, rested }: Needs) {
  const side = direction === 'rtl' ? -1 : 1
  let offset = 0
  let motion: Glide | undefined
  let entering = false
  /** Where a pane lies beside the current one. */
  let beside: Pane | undefined

  /** The next chapter comes from where the next lines would. */
  const place = (pane: Pane, pages: number) => {
    const { scroller } = current()!
    const way =
      scroller && !scroller.sideways ? `translateY(${pages * 100}%)` : `translateX(${pages * side * 100}%)`
    pane.element.style.transform = pages ? way : ''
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
      beside.element.inert = true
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
      other.element.inert = false
      place(other, step - offset)
      place(pane, -offset)
      // pages of vertical text lie below each other, and beyond the book's ends there is none: a hint of movement must do
    } else place(pane, -offset * 0.12)
  }
  /** What is left of the way that text was sent. */
  let owed = 0
  const halt = () => {
    motion?.stop()
    motion = undefined
    owed = 0
  }
  const rest = () => {
    halt()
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

  /** Over the end of a chapter too; false where the book ends. */
  function moveText(length: number): boolean {
    const text = current()?.scroller
    if (!text || entering) return text !== undefined
    const step = length < 0 ? -1 : 1
    if (!offset && text.room(step)) {
      text.by(length)
      return true
    }
    if (!offset && !neighbour(step)) return want(step)
    const next = offset + length / text.size()
    // back in the chapter that it came from, it goes on there
    draw(offset * next < 0 ? 0 : Math.max(-1, Math.min(1, next)))
    if (Math.abs(offset) === 1) void cross(step)
    return true
  }
  function glideText(length: number, move: (length: number) => void = moveText) {
    owed += length
    motion?.stop()
    motion = glide(
      owed,
      (left) => {
        move(owed - left)
        owed = left
      },
      () => (motion = undefined),
    )
  }

  /** Into the next stretch; false where the book ends. */
  async function cross(step: 1 | -1): Promise<boolean> {
    const pane = current()!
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
    place(pane, 0)
    if (ready) moved(step)
    else {
      draw(0)
      rested()
    }
    return true
  }

  return {
    /** Answers whether there was a page to turn to. */
    async turn(step: 1 | -1): Promise<boolean> {
      const pane = current()
      if (!pane || entering) return true
      const text = pane.scroller
      if (text && offset * step < 0) {
        // some of the chapter has yet to come into view
        rest()
        return true
      }
      const room = text?.room(step)
      if (text && room) {
        const screen = Math.max(text.size() / 2, text.size() - linesThatStay * text.line())
        glideText(step * Math.min(room, screen), text.by)
        return true
      }
      halt()
      if (!text && pane.turn(step)) {
        moved(step)
        return true
      }
      return cross(step)
    },
    /** Moves text that isn't cut into pages. */
    moveText(length: number) {
      halt()
      return moveText(length)
    },
    glideText: (length: number) => glideText(length),
    /** The picture follows a finger. */
    drag(pages: number) {
      halt()
      draw(Math.max(-1, Math.min(1, pages)))
    },
    offset: () => offset,
    rest,
    /** Ends every motion at once, before the view goes elsewhere. */
    still() {
      halt()
      draw(0)
    },
  }
}
