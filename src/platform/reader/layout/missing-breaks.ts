import { xhtml } from '#app/platform/reader/document/sanitize.ts'

/* Firefox divides text between columns, but neither begins one where a book asks for a new page, nor divides tables. */

export const hasColumnBreaks = (): boolean => CSS.supports('break-before', 'column')

export const styleOf = (element: Element) => element.ownerDocument.defaultView!.getComputedStyle(element)
export const isForced = (value: string) => !/^(auto|avoid.*)$/.test(value)

const headings = 'h1, h2, h3, h4, h5, h6'
/** A heading without a box that would be seen to reach into the text below. */
const isPlain = ({ display, borderBottomWidth, borderLeftWidth, backgroundColor }: CSSStyleDeclaration) =>
  display === 'block' &&
  parseFloat(borderBottomWidth) + parseFloat(borderLeftWidth) === 0 &&
  /^(transparent|rgba\(.*, 0\))$/.test(backgroundColor)

/** Adds elements that begin a new page where the book asks for it, and keeps headings with the lines after them. */
export function addBreaks(doc: Document): void {
  const found: [Element, 'before' | 'after'][] = []
  for (const element of doc.body.querySelectorAll('*')) {
    const style = styleOf(element)
    const isBlock = !/^(none|inline.*|table-.*|contents)$/.test(style.display)
    if (!isBlock || !/^(block|flow-root|list-item)$/.test(styleOf(element.parentElement!).display)) continue
    if (isForced(style.breakBefore)) found.push([element, 'before'])
    if (isForced(style.breakAfter)) found.push([element, 'after'])
    if (!element.matches(headings) || !isPlain(style)) continue
    element.classList.add('lectern-with-next')
    const isTitleOfNext = element.nextElementSibling?.matches(headings)
    ;(element as HTMLElement).style.setProperty('--next', isTitleOfNext ? '6rem' : '3rem')
  }
  for (const [element, place] of found) element[place](doc.createElementNS(xhtml, 'lectern-break'))
}

/**
 * Makes each row of a table that is taller than a page a table of its own, with cells as wide as before. Rows that are
 * themselves taller than a page show their cells below each other. Returns a function that applies it, because more is
 * measured before anything changes.
 */
export function divideTable(table: HTMLTableElement, vertical: boolean, page: number): () => void {
  const sizes = (element: HTMLElement) => {
    const { offsetWidth, offsetHeight } = element
    return vertical
      ? { inline: offsetHeight, block: offsetWidth }
      : { inline: offsetWidth, block: offsetHeight }
  }
  const rows = [...table.rows].map((row) => {
    const cells = [...row.cells].map((cell) => ({ cell, width: sizes(cell).inline }))
    const { inline, block } = sizes(row)
    // A cell of an earlier row can reach into this one
    const indent = Math.max(0, inline - cells.reduce((sum, { width }) => sum + width, 0))
    return { row, cells, indent, isTall: block > page }
  })
  return () => {
    table.classList.add('lectern-divided')
    for (const { row, cells, indent, isTall } of rows) {
      row.classList.add(isTall ? 'lectern-stacked' : 'lectern-row')
      row.style.setProperty('--indent', `${indent > 2 ? indent : 0}px`)
      for (const { cell, width } of cells) cell.style.setProperty('--width', `${width}px`)
    }
  }
}
