import type { PageDocument } from './pane.ts'

/** Where something begins on the strip, and where its middle is, in pixels from the strip's start. */
type Extent = { from: number; middle: number }
export type TextStrip = ReturnType<typeof textStrip>

/** Of so many characters there is nearly always one that can be seen. */
const SAMPLE = 20
/** Characters at the chapter's end of which one certainly stands farthest from its start. */
const TAIL = 100_000
const isSeen = ({ width, height }: DOMRect) => width > 0 && height > 0

/**
 * A laid-out chapter is one long strip that its frame scrolls, by whole pages or freely. A strip that is `sideways` runs
 * from left to right, or from right to left if it is `backwards`; others run from top to bottom. `size` is how much of it
 * the frame shows.
 */
export function textStrip(
  { doc, text }: PageDocument,
  { sideways, backwards, size }: { sideways: boolean; backwards: boolean; size: () => number },
) {
  const root = doc.documentElement
  const { length } = text.text
  const start = () => Math.abs(sideways ? root.scrollLeft : root.scrollTop)

  function extentOf({ left, right, top, bottom }: DOMRect): Extent {
    const from = start() + (!sideways ? top : backwards ? size() - right : left)
    return { from, middle: from + (sideways ? right - left : bottom - top) / 2 }
  }
  /** Text in a box that scrolls by itself counts as where the box is. In a strip that runs down, such boxes only scroll sideways. */
  const boxes = sideways ? doc.getElementsByClassName('lectern-scrolls') : []
  function rectsIn(from: number, to: number): DOMRect[] {
    const rects: DOMRect[] = []
    let next = from
    for (const box of boxes) {
      const first = text.characterAt(box, 0)
      const end = Math.max(first + 1, text.characterAt(box, box.childNodes.length))
      if (end <= next || first >= to) continue
      if (first > next) rects.push(...text.rangeOf(next, first).getClientRects())
      rects.push(box.getBoundingClientRect())
      next = end
    }
    if (next < to) rects.push(...text.rangeOf(next, to).getClientRects())
    return rects.filter(isSeen)
  }
  /** The extent of the first of these characters that can be seen. */
  function extentIn(from: number, to: number): Extent | undefined {
    const [seen] = rectsIn(from, to)
    return seen && extentOf(seen)
  }
  /** The extent of the first character from this one on that can be seen. */
  function extentFrom(character: number): Extent | undefined {
    for (let from = character, step = SAMPLE; from < length; from += step, step *= 2) {
      const extent = extentIn(from, from + step)
      if (extent) return extent
    }
  }

  return {
    /** Scrolls the box around a character to it, if it stands in one. */
    bringIntoBox(character: number) {
      const range = text.rangeOf(character, character + 1)
      const box = range.startContainer.parentElement?.closest('.lectern-scrolls')
      if (!box) return
      const [letter, frame] = [range.getBoundingClientRect(), box.getBoundingClientRect()]
      const scale = frame.width / (box as HTMLElement).offsetWidth || 1
      if (letter.left < frame.left || letter.right > frame.right)
        box.scrollLeft += (letter.left - frame.left - frame.width / 2) / scale
      if (letter.top < frame.top || letter.bottom > frame.bottom)
        box.scrollTop += (letter.top - frame.top - frame.height / 2) / scale
    },
    start,
    end: () => (sideways ? root.scrollWidth : root.scrollHeight),
    moveTo(place: number) {
      const to = backwards ? -place : place
      root.scrollTo({ left: sideways ? to : 0, top: sideways ? 0 : to, behavior: 'instant' })
    },
    extentFrom,
    /** Undefined for a character that can't be seen. */
    extentAt: (character: number) => extentIn(character, character + 1),
    /** The middle of what stands farthest from the start. That needn't be the last words: the first cell of a row can be the longest. */
    lastMiddle(): number {
      for (let count = TAIL; ; count *= 4) {
        const middles = rectsIn(Math.max(0, length - count), length).map((rect) => extentOf(rect).middle)
        // the whole chapter can consist of hidden notes
        if (middles.length || count >= length) return middles.reduce((a, b) => Math.max(a, b), 0)
      }
    },
    /** The first character behind this point that can be seen. */
    firstBehind(place: number): number {
      let low = 0
      let high = length
      while (low < high) {
        const middle = (low + high) >> 1
        if ((extentFrom(middle)?.middle ?? Infinity) < place) low = middle + 1
        else high = middle
      }
      while (low < length && !extentIn(low, low + SAMPLE)) low += SAMPLE
      while (low < length && !extentIn(low, low + 1)) low++
      return Math.max(0, Math.min(low, length - 1))
    },
  }
}
