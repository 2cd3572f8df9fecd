import type { PageDocument } from './pane.ts'

/** How long a selection must be held at the page's edge before the page turns. */
const HOLD_MS = 700

/**
 * Turns to the page that holds the focus, or the moving end of a selection. `show` turns to the page with a character, if
 * it isn't shown already.
 */
export function followSelection(
  { doc, text }: PageDocument,
  show: (character: number, pagesAtMost?: number) => void,
): void {
  /** The character at the moving end of the selection. */
  const selectedCharacter = () => {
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
    const character = selectedCharacter()
    if (character === undefined) return
    if (keyed) show(character)
    else if (held) waiting = setTimeout(() => held && show(character, 1), HOLD_MS)
  })
  doc.addEventListener('focusin', ({ target }) => show(text.characterAt(target as Node, 0)))
}
