/** Returns the place between two letters that is nearest to a point of the page. */
export function caretAt(doc: Document, x: number, y: number): { node: Node; offset: number } | null {
  // Older versions of Safari have only the second
  const caret = doc.caretPositionFromPoint?.(x, y)
  if (caret) return { node: caret.offsetNode, offset: caret.offset }
  const range = doc.caretRangeFromPoint?.(x, y)
  return range ? { node: range.startContainer, offset: range.startOffset } : null
}
