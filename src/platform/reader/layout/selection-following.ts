import { clamp } from 'es-toolkit/math'
import { caretAt } from './caret.ts'
import type { PageDocument } from './pane.ts'

/** How long a selection must be held beyond the view's edge before the page turns. */
const HOLD_MS = 700
/** No page holds more characters. */
const MOST_ON_PAGE = 20_000

type Needs = {
  /** Turns to the page with a character, if it isn't shown already. */
  show: (character: number) => void
  /** Turns the page for a selection that is held beyond the view's edge. Does nothing for a point inside the view. */
  turnTowards: (point: { clientX: number }) => void
}

/**
 * Lets screen readers read on from the page that is shown, and Tab reach only the links on it. Otherwise both would begin
 * at the chapter's start, and turn back to it.
 */
export function beginKeysAt(
  { doc, text }: PageDocument,
  first: number,
  isShown: (character: number) => boolean,
): void {
  const selection = doc.getSelection()
  const { startContainer, startOffset } = text.rangeOf(first, first + 1)
  if (selection?.isCollapsed) selection.collapse(startContainer, startOffset)
  for (const link of doc.links) {
    const behind = text.characterAt(link, 0) - first
    const tabIndex = behind >= 0 && behind < MOST_ON_PAGE && isShown(first + behind) ? 0 : -1
    if (link.tabIndex !== tabIndex) link.tabIndex = tabIndex
  }
}

/** Turns to the page that holds the focus, or the moving end of a selection. */
export function followSelection({ doc, text }: PageDocument, { show, turnTowards }: Needs): void {
  /** The character at the moving end of the selection. */
  const selectedCharacter = () => {
    const selection = doc.getSelection()
    if (!selection?.focusNode) return
    const { focusNode, focusOffset } = selection
    const { endContainer, endOffset, collapsed } = selection.getRangeAt(0)
    const isAtEnd = !collapsed && endContainer === focusNode && endOffset === focusOffset
    return text.characterAt(focusNode, focusOffset) - (isAtEnd ? 1 : 0)
  }
  doc.addEventListener('selectionchange', () => {
    const character = keyed ? selectedCharacter() : undefined
    if (character !== undefined) show(character)
  })
  // Until a pointer is used: the selection can change after the key is up
  let keyed = false
  doc.addEventListener('keydown', () => (keyed = true))
  doc.addEventListener('pointerdown', () => (keyed = false))
  doc.addEventListener('focusin', ({ target }) => show(text.characterAt(target as Node, 0)))

  /** The last event of a mouse that drags a selection out of the frame. */
  let outside: MouseEvent | undefined
  let waiting: ReturnType<typeof setTimeout>
  const isOutside = ({ clientX, clientY }: MouseEvent) => {
    const { clientWidth, clientHeight } = doc.documentElement
    return clientX < 0 || clientY < 0 || clientX >= clientWidth || clientY >= clientHeight
  }
  /**
   * Moves the selection's end back to the page. The other pages are right beside it, so the browser selects their text
   * after each event, and while the mouse rests also before each frame.
   */
  function keepOnPage() {
    const selection = doc.getSelection()
    if (!outside || !selection || selection.isCollapsed) return
    const { clientWidth, clientHeight } = doc.documentElement
    // The very edge belongs to the page before
    const caret = caretAt(
      doc,
      clamp(outside.clientX, 1, clientWidth - 1),
      clamp(outside.clientY, 1, clientHeight - 1),
    )
    if (!caret || (caret.node === selection.focusNode && caret.offset === selection.focusOffset)) return
    selection.extend(caret.node, caret.offset)
  }
  const onFrame = () => {
    if (!outside) return
    keepOnPage()
    doc.defaultView?.requestAnimationFrame(onFrame)
  }
  doc.addEventListener('mousemove', (event) => {
    clearTimeout(waiting)
    const wasOutside = outside !== undefined
    outside = event.buttons & 1 && isOutside(event) ? event : undefined
    if (!outside) return
    if (!wasOutside) doc.defaultView?.requestAnimationFrame(onFrame)
    waiting = setTimeout(() => turnTowards(event), HOLD_MS)
  })
  doc.addEventListener('mouseup', () => {
    clearTimeout(waiting)
    setTimeout(() => {
      keepOnPage()
      outside = undefined
    })
  })
}
