import { clamp } from 'es-toolkit/math'
import { caretAt } from './caret.ts'
import type { PageDocument } from './pane.ts'

/** How long a selection must be held beyond the view's edge before the page turns. */
const HOLD_MS = 700

type Needs = {
  /** Turns to the page with a character, if it isn't shown already. */
  show: (character: number) => void
  /** Turns the page for a selection that is held beyond the view's edge. Does nothing for a point inside the view. */
  turnTowards: (point: { clientX: number }) => void
}

/** Turns to the page that holds the focus, or the moving end of a selection. */
export function followSelection(page: PageDocument, { show, turnTowards }: Needs): void {
  const { doc, text } = page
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
    // The page may have been turned since the reader moved the caret to its start
    if (character !== undefined && character !== page.caret) show(character)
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
