import type { PageDocument } from './pane.ts'

/** Who draws a selection over the page's edge holds it there for a moment. */
const pause = 700

/**
 * The page goes along with who moves the focus or a selection by keys, or draws one over its edge. `show` turns to the page
 * with a character, if it isn't this one.
 */
export function followReader(
  { doc, text }: PageDocument,
  show: (character: number, pagesAtMost?: number) => void,
): void {
  /** The character at the end that moves. */
  const selected = () => {
    const selection = doc.getSelection()
    if (!selection?.focusNode) return
    const { focusNode, focusOffset } = selection
    const { endContainer, endOffset, collapsed } = selection.getRangeAt(0)
    const isAtEnd = !collapsed && endContainer === focusNode && endOffset === focusOffset
    return text.characterAt(focusNode, focusOffset) - (isAtEnd ? 1 : 0)
  }
  let held = false
  let keyed = false
  let waiting: ReturnType<typeof setTimeout>
  doc.addEventListener('pointerdown', () => {
    held = true
    keyed = false
  })
  for (const type of ['pointerup', 'pointercancel']) doc.addEventListener(type, () => (held = false))
  doc.addEventListener('keydown', () => (keyed = true))
  doc.addEventListener('keyup', () => (keyed = false))
  doc.addEventListener('selectionchange', () => {
    clearTimeout(waiting)
    const character = selected()
    if (character === undefined) return
    if (keyed) show(character)
    else if (held) waiting = setTimeout(() => held && show(character, 1), pause)
  })
  doc.addEventListener('focusin', ({ target }) => show(text.characterAt(target as Node, 0)))
}
