import type { Locator } from '#app/lib/publication/locator.ts'
import { quote } from '#app/platform/reader/document/chapter-text.ts'
import type { PageDocument } from '#app/platform/reader/layout/pane.ts'
import { highlightAt } from '#app/platform/reader/marks.ts'

type Point = { x: number; y: number }
export type Box = Point & { height: number }
export type Press = Point & { page: PageDocument; target: Element; clientX: number; clientY: number }

export type PageListener = {
  /** The position of the view in the window. All reported points are relative to its corner. */
  viewRect: () => DOMRect
  press: (press: Press) => void
  /** Returns whether the last press turned the page. */
  hasTurned: () => boolean
  highlight: (uuid: string, box: Box) => void
  link: (link: Element, page: PageDocument) => void
  select: (
    selection: (Box & { page: PageDocument; from: number; to: number; text: Locator['text'] }) | null,
  ) => void
}

/**
 * Returns the box around some rectangles of a document, in the view's coordinates, or undefined when none is visible.
 * Fixed pages are scaled.
 */
function boxOf({ doc }: PageDocument, rects: DOMRect[], view: DOMRect): Box | undefined {
  const frame = doc.defaultView?.frameElement as HTMLElement | null | undefined
  // The chapters before and after this one are laid out, but hidden
  if (!frame?.checkVisibility({ visibilityProperty: true })) return
  const { left, top, width } = frame.getBoundingClientRect()
  const scale = width / frame.offsetWidth || 1
  // A range can continue on other pages
  const isShown = (rect: DOMRect) =>
    rect.right > 0 && rect.left < frame.clientWidth && rect.bottom > 0 && rect.top < frame.clientHeight
  const placed = rects
    .filter((rect) => rect.width > 0 && rect.height > 0 && isShown(rect))
    .map((rect) => ({
      left: left + rect.left * scale - view.left,
      right: left + rect.right * scale - view.left,
      top: top + rect.top * scale - view.top,
      bottom: top + rect.bottom * scale - view.top,
    }))
  if (!placed.length) return
  const edge = (name: 'left' | 'right' | 'top' | 'bottom', pick: (...values: number[]) => number) =>
    pick(...placed.map((rect) => rect[name]))
  const y = edge('top', Math.min)
  return {
    x: (edge('left', Math.min) + edge('right', Math.max)) / 2,
    y,
    height: edge('bottom', Math.max) - y,
  }
}

/**
 * Reports taps, links and selections in a chapter's document. Returns a function that reports the selection again, for
 * when the text has moved.
 */
export function listenToChapter(page: PageDocument, listener: PageListener): () => void {
  const { doc } = page
  const selectionOf = () => {
    const selection = doc.getSelection()
    return selection && !selection.isCollapsed && selection.toString().trim() ? selection.getRangeAt(0) : null
  }

  const charactersIn = ({ startContainer, startOffset, endContainer, endOffset }: Range) =>
    [
      page.text.characterAt(startContainer, startOffset),
      page.text.characterAt(endContainer, endOffset),
    ] as const

  let pointerDown = false
  let reported = false
  let wasSelected = false
  const report = () => {
    const range = selectionOf()
    const box = range && boxOf(page, [...range.getClientRects()], listener.viewRect())
    if (!box) {
      if (reported) listener.select(null)
      reported = false
      return
    }
    const [from, to] = charactersIn(range)
    if (to <= from) return
    reported = true
    listener.select({ ...box, page, from, to, text: quote(page.text, from, to) })
  }
  let waiting: ReturnType<typeof setTimeout>
  doc.addEventListener('selectionchange', () => {
    clearTimeout(waiting)
    // On a touch screen, the selection's handles send no pointer events
    if (!pointerDown) waiting = setTimeout(report, 150)
  })
  doc.addEventListener('pointerdown', () => {
    pointerDown = true
    wasSelected = selectionOf() !== null
  })
  for (const type of ['pointerup', 'pointercancel'])
    doc.addEventListener(type, () => {
      pointerDown = false
      clearTimeout(waiting)
      waiting = setTimeout(report, 10)
    })

  // A pressed link gets the focus, and the view would turn to the page where it begins. That happens right after
  // `mousedown`, which is also sent after a touch.
  let pressing = false
  doc.addEventListener('mousedown', (event) => {
    pressing = true
    setTimeout(() => (pressing = false))
    // Quick clicks turn several pages. They would also select a word or a paragraph on each
    if (event.detail > 1 && listener.hasTurned()) event.preventDefault()
  })
  doc.defaultView!.addEventListener('focusin', (event) => pressing && event.stopImmediatePropagation(), true)

  const linkAt = (event: Event) => (event.target as Element | null)?.closest?.('a, area') ?? null
  doc.addEventListener('auxclick', (event) => linkAt(event) && event.preventDefault())
  doc.addEventListener('click', (event) => {
    const link = linkAt(event)
    if (link) {
      event.preventDefault()
      listener.link(link, page)
      return
    }
    // A click that ends a selection, or a drag that created one, has no other effect. A double click selects a word
    if (event.detail < 2 && (wasSelected || selectionOf())) return
    const target = event.target as Element
    if (target.closest?.('video, audio, button, input, select, textarea, summary')) return
    const view = listener.viewRect()
    const mark = highlightAt(page, event.clientX, event.clientY)
    const markBox = mark && boxOf(page, mark.rects, view)
    if (mark && markBox) return listener.highlight(mark.uuid, markBox)
    const { clientX, clientY } = event
    const point = boxOf(page, [new DOMRect(clientX, clientY, 1, 1)], view)
    if (point) listener.press({ x: point.x, y: point.y, page, target, clientX, clientY })
  })
  // Removes the soft hyphens that `hyphenate` has added, and the pronunciations beside Asian characters
  doc.addEventListener('copy', (event) => {
    const range = selectionOf()
    if (!range) return
    const { text } = page
    const [from, to] = charactersIn(range)
    const hasReadings = text.text.slice(from, to) !== text.textWithoutReadings.slice(from, to)
    const copied = hasReadings ? quote(text, from, to).highlight : doc.getSelection()!.toString()
    if (!hasReadings && !copied.includes('\u00AD')) return
    event.clipboardData?.setData('text/plain', copied.replaceAll('\u00AD', ''))
    event.preventDefault()
  })
  return () => {
    if (!pointerDown) report()
  }
}
