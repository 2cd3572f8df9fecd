import { clamp } from 'es-toolkit/math'

/** Returns the element that scrolls this one, if any does. */
export function scrollerOf(element: Element): Element | undefined {
  for (let parent = element.parentElement; parent; parent = parent.parentElement)
    if (parent.scrollHeight > parent.clientHeight && /auto|scroll/.test(getComputedStyle(parent).overflowY))
      return parent
  return undefined
}

/** Scrolls no more than the element's own scroller, which may itself be moving. */
export function scrollToShow(element: Element): void {
  const scroller = scrollerOf(element)
  if (!scroller) return
  const [shown, frame] = [element.getBoundingClientRect(), scroller.getBoundingClientRect()]
  const below = Math.max(0, shown.bottom - frame.bottom)
  scroller.scrollBy(0, Math.min(below, shown.top - frame.top))
}

/** Room for the outline of what has the focus. */
const OUTLINE = 6

/** Scrolls a row sideways until this control in it is whole. Chromium leaves one there that is partly in sight. */
export function scrollRowToShow(control: Element): void {
  let row = control.parentElement
  while (row && !(row.scrollWidth > row.clientWidth && /auto|scroll/.test(getComputedStyle(row).overflowX)))
    row = row.parentElement
  if (!row) return
  const [shown, frame] = [control.getBoundingClientRect(), row.getBoundingClientRect()]
  const before = Math.min(0, shown.left - OUTLINE - frame.left)
  const after = Math.max(0, shown.right + OUTLINE - frame.right)
  if (before || after) row.scrollBy(before || after, 0)
}

const EDGE = 80
const MOST_PER_SECOND = 1500

/** Scrolls towards the edge that the pointer is near, the faster the nearer it is. */
export function scrollAtEdge(scroller: Element, pointerY: number, seconds: number): void {
  const { top, bottom } = scroller.getBoundingClientRect()
  const past = Math.max(0, pointerY - (bottom - EDGE)) - Math.max(0, top + EDGE - pointerY)
  if (past) scroller.scrollBy(0, clamp(past / EDGE, -1, 1) * MOST_PER_SECOND * seconds)
}
