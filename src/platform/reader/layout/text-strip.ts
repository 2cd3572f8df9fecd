import { countBefore } from '#app/lib/collections/count-before.ts'
import type { PageDocument } from './pane.ts'

/** The start and the middle of something on the strip, in pixels from the strip's start. */
type Extent = { from: number; middle: number }
export type TextStrip = ReturnType<typeof textStrip>

/** Of this many characters, at least one is nearly always visible. */
const SAMPLE = 20
/** How many characters at the chapter's end certainly include the one farthest from its start. */
const TAIL = 100_000
const isSeen = ({ width, height }: DOMRect) => width > 0 && height > 0

/**
 * A laid-out chapter, which is one long strip that its frame scrolls, by whole pages or freely. A `sideways` strip runs
 * from left to right, or from right to left if it is `backwards`; others run from top to bottom. `size` is how much of
 * it the frame shows.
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
  /**
   * Boxes that scroll by themselves. Their text counts as being where the box is. In a strip that runs down, such boxes
   * only scroll sideways.
   */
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
  /** Returns the extent of the first visible one of these characters. */
  function extentIn(from: number, to: number): Extent | undefined {
    const [seen] = rectsIn(from, to)
    return seen && extentOf(seen)
  }
  /** Returns the extent of the first visible character from this one on. */
  function extentFrom(character: number): Extent | undefined {
    for (let from = character, step = SAMPLE; from < length; from += step, step *= 2) {
      const extent = extentIn(from, from + step)
      if (extent) return extent
    }
  }

  return {
    /** Scrolls the box around a character to it, if there is one. */
    bringIntoBox(character: number) {
      const range = text.rangeOf(character, character + 1)
      const box = range.startContainer.parentElement?.closest('.lectern-scrolls')
      if (!box) return
      const [letter, frame] = [range.getBoundingClientRect(), box.getBoundingClientRect()]
      if (letter.left < frame.left || letter.right > frame.right)
        box.scrollLeft += letter.left - frame.left - frame.width / 2
      if (letter.top < frame.top || letter.bottom > frame.bottom)
        box.scrollTop += letter.top - frame.top - frame.height / 2
    },
    start,
    end: () => (sideways ? root.scrollWidth : root.scrollHeight),
    moveTo(place: number) {
      const to = backwards ? -place : place
      root.scrollTo({ left: sideways ? to : 0, top: sideways ? 0 : to, behavior: 'instant' })
    },
    extentFrom,
    /** Returns undefined for an invisible character. */
    extentAt: (character: number) => extentIn(character, character + 1),
    /**
     * Returns the middle of what is farthest from the start. That isn't always the last text: the first cell of a row
     * can be the longest.
     */
    lastMiddle(): number {
      for (let count = TAIL; ; count *= 4) {
        const middles = rectsIn(Math.max(0, length - count), length).map((rect) => extentOf(rect).middle)
        // The whole chapter can consist of hidden notes
        if (middles.length || count >= length) return middles.reduce((a, b) => Math.max(a, b), 0)
      }
    },
    /** Returns the first visible character after this point. */
    firstBehind(place: number): number {
      let at = countBefore(length, (character) => (extentFrom(character)?.middle ?? Infinity) < place)
      while (at < length && !extentIn(at, at + SAMPLE)) at += SAMPLE
      while (at < length && !extentIn(at, at + 1)) at++
      return Math.max(0, Math.min(at, length - 1))
    },
  }
}
