import { removeClass, shrink } from './line-fitting.ts'

type Rules = { readonly cssRules: CSSRuleList }
/** Returns all rules of a style sheet, including those in imported sheets and in media queries. */
function rulesIn(sheet: Rules): CSSRule[] {
  let rules: CSSRule[]
  try {
    rules = [...sheet.cssRules]
  } catch {
    // It is outside the book, and was never loaded
    return []
  }
  return rules.flatMap((rule) => {
    const inner =
      (rule as CSSImportRule).styleSheet ?? ('cssRules' in rule ? (rule as CSSGroupingRule) : null)
    return inner ? [rule, ...rulesIn(inner)] : [rule]
  })
}

/** Returns the elements for which the book sets one of these properties. */
export function elementsWith(doc: Document, properties: string[], attributes: string): Set<HTMLElement> {
  const found = new Set(doc.querySelectorAll<HTMLElement>(`:is(${attributes}):not(svg *)`))
  for (const rule of [...doc.styleSheets].flatMap(rulesIn) as CSSStyleRule[]) {
    // A selector with a namespace means nothing outside its style sheet
    if (!rule.selectorText || /\w\|\w|lectern-/.test(rule.selectorText)) continue
    if (!properties.some((name) => rule.style.getPropertyValue(name))) continue
    for (const element of doc.querySelectorAll<HTMLElement>(rule.selectorText))
      if (!element.closest('svg')) found.add(element)
  }
  return found
}

/** In characters: a few pages. */
const LONGEST_IN_COLUMNS = 5000
/** Sets long text in the reader's columns only. Columns within them take the browser up to minutes. */
export function joinLongColumns(doc: Document): void {
  const parts = [...elementsWith(doc, ['column-count', 'column-width'], '[style*="column"]')]
  const length = parts.reduce((sum, part) => sum + part.textContent.length, 0)
  if (length > LONGEST_IN_COLUMNS) for (const part of parts) part.classList.add('lectern-one-column')
}

/**
 * Keeps the printed page numbers that a book places beside its text on the page with that text. What has its place in a box
 * of the book, as in books that were PDFs, stays there.
 */
export function keepNumbersBeside(doc: Document): void {
  const isPlaced = (part: Element) => doc.defaultView!.getComputedStyle(part).position !== 'static'
  const isInPlacedBox = ({ parentElement: around }: Element): boolean =>
    !!around && around !== doc.body && (isPlaced(around) || isInPlacedBox(around))
  const numbers = [...elementsWith(doc, ['position'], '[style*="position"]')].filter(
    (part) => part.localName === 'span' && !isInPlacedBox(part),
  )
  for (const number of numbers) number.closest(boxes)?.classList.add('lectern-around-placed')
}

const firstFamily = ({ style }: CSSStyleRule | CSSFontFaceRule) =>
  style.getPropertyValue('font-family').split(',')[0]!.replace(/["']/g, '').trim().toLowerCase()

/** The user chooses the typeface of the text. Short passages in a font of the book, such as a letter, keep it. */
export function keepSpecialTypefaces(doc: Document): void {
  const rules = [...doc.styleSheets].flatMap(rulesIn)
  const { CSSFontFaceRule: FontFace } = doc.defaultView!
  const isFace = (rule: CSSRule): rule is CSSFontFaceRule => rule instanceof FontFace
  const brought = new Set(rules.filter(isFace).map(firstFamily))
  if (!brought.size) return
  const most = Math.max(100, doc.body.textContent.length / 4)
  for (const rule of rules as CSSStyleRule[]) {
    // A selector with a namespace means nothing outside its style sheet
    if (!rule.selectorText || /\w\|\w/.test(rule.selectorText) || !brought.has(firstFamily(rule))) continue
    const parts = [...doc.querySelectorAll(rule.selectorText)]
    const length = parts.reduce((sum, part) => sum + part.textContent.length, 0)
    if (length > most || parts.some((part) => part.contains(doc.body))) continue
    for (const part of parts) part.classList.add('lectern-typeface')
  }
}

/** Replaces Latin letters by full-width ones where the book asks for it: Chromium lacks `text-transform: full-width`. */
export function widenLetters(doc: Document): void {
  const rules = [...doc.styleSheets].flatMap(rulesIn) as CSSStyleRule[]
  // Checked first, because the text of a rule can contain a whole typeface, and takes long to create
  const asked = rules.some(({ style }) => style?.getPropertyValue('--full-width'))
  if (!asked && !doc.querySelector('[style*="--full-width"]')) return
  const texts = doc.createTreeWalker(doc.body, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    const style = doc.defaultView!.getComputedStyle(text.parentElement!)
    if (style.getPropertyValue('--full-width').trim() !== '1') continue
    text.data = text.data.replace(/[!-~]/g, (letter) => String.fromCharCode(letter.charCodeAt(0) + 0xfee0))
  }
}

/** Keeps pictures within their column, also where the book allows any width. */
export function limitPictures(doc: Document, vertical: boolean): void {
  const most = vertical ? 'max-height' : 'max-width'
  for (const picture of doc.querySelectorAll<HTMLElement>('img, svg, video'))
    if (/^(none|0px)$/.test(doc.defaultView!.getComputedStyle(picture).getPropertyValue(most)))
      picture.style.setProperty(most, '100%', 'important')
}

const boxes =
  'div, section, article, main, header, footer, aside, figure, blockquote, p, pre, ul, ol, dl, li, dd, h1, h2, h3, h4, h5, h6'
/** Narrows boxes that are wider than the page, as the styles of websites make them. `room` ends at the page's edge. */
export function fitWideBoxes(doc: Document, vertical: boolean, room: number): void {
  for (const box of doc.querySelectorAll('.lectern-narrowed')) box.classList.remove('lectern-narrowed')
  const isWide = (box: HTMLElement) => {
    if ((vertical ? box.offsetHeight : box.offsetWidth) <= room || box.closest('table')) return false
    // A box that continues on the next page is measured across both
    const [part] = box.getClientRects()
    return part !== undefined && (vertical ? part.height : part.width) > room
  }
  const wide = [...doc.body.querySelectorAll<HTMLElement>(boxes)].filter(isWide)
  for (const box of wide) box.classList.add('lectern-narrowed')
}

const lines = 'lectern-lines'
const aroundLines = 'lectern-around-lines'
/** Makes a formula on its own line break between its terms, unless it is a single fraction or matrix. */
function breakFormula(part: Element): void {
  const around: Element[] = []
  let row = part
  while (row.firstElementChild && (row.children.length === 1 || row.localName === 'semantics')) {
    around.push(row)
    row = row.firstElementChild
  }
  if (part.getAttribute('display') !== 'block' || !/^(math|mrow|mstyle)$/.test(row.localName)) return
  // A brace only grows with what is on its own line
  if (row.querySelector('mtable')) return
  row.classList.add(lines)
  for (const element of around) element.classList.add(aroundLines)
}
/**
 * Returns the width. The rectangles are needed for a table that continues in the next column, the scroll width for
 * formulas.
 */
const widthOf = (part: Element) =>
  Math.max(0, part.scrollWidth, ...[...part.getClientRects()].map(({ width }) => width))

/**
 * Tables and formulas aren't reduced to less than this fraction of the chosen size. If they still don't fit, they can
 * be scrolled.
 */
const smallest = 0.7

/** Returns whether a table lays out text that would fill pages, as old converters did, and not data. */
const holdsPages = (table: HTMLElement, page: number) =>
  [...table.querySelectorAll<HTMLElement>('td, th')].some(({ offsetHeight }) => offsetHeight > page)

/** Shrinks tables and formulas that are wider than their column, and formulas that are taller than the page. */
export function fitWideParts(doc: Document, column: number, pageHeight: number): void {
  const parts = [...doc.querySelectorAll<HTMLElement>('table, math')].filter(
    (part) => !part.parentElement?.closest('table, math'),
  )
  for (const name of [lines, aroundLines, 'lectern-divided', 'lectern-row', 'lectern-stacked'])
    removeClass(doc, name)
  for (const part of parts) {
    if (part.localName === 'math') part.style.removeProperty('font-size')
    part.classList.remove('lectern-scrolls', 'lectern-fluid', 'lectern-small')
  }
  let widths = parts.map(widthOf)
  const heights = parts.map((part) => part.getBoundingClientRect().height)
  const isWide = (index: number) => column / widths[index]! < 0.995
  const tables = parts.filter((part, index) => part.localName === 'table' && isWide(index))
  if (tables.length) {
    // Many are only as wide as the book wants them, for a larger screen
    for (const table of tables) table.classList.add('lectern-fluid')
    widths = parts.map(widthOf)
  }
  parts.forEach((part, index) => {
    let share = column / widths[index]!
    const isFormula = part.localName === 'math'
    if (isFormula && share < smallest) {
      breakFormula(part)
      share = column / widthOf(part)
    } else if (isFormula) share = Math.min(share, pageHeight / heights[index]!)
    if (share >= 0.995) return
    if (isFormula) part.style.fontSize = `${share < smallest ? smallest : share * 0.96}em`
    else if (share < smallest && holdsPages(part, pageHeight)) {
      part.classList.add('lectern-divided')
      for (const row of (part as HTMLTableElement).rows) row.classList.add('lectern-stacked')
      return
    } else shrink(part, 'lectern-small', Math.max(smallest, share * 0.98))
    if (share < smallest) part.classList.add('lectern-scrolls')
  })
}

const askedMedia = new WeakMap<MediaList, string>()
/** The frame is as wide as all its columns, but a book's media queries mean the width of one of them. */
export function scaleMediaQueries(doc: Document, columns: number): void {
  const sheets = [...doc.styleSheets]
  const lists = [...sheets, ...sheets.flatMap(rulesIn)].flatMap((each) => (each as CSSMediaRule).media ?? [])
  for (const list of lists) {
    const asked = askedMedia.get(list) ?? list.mediaText
    askedMedia.set(list, asked)
    const scaled = asked.replace(/\([^()]*\)/g, (feature) => {
      if (columns === 1 || feature.includes('device-')) return feature
      if (feature.includes('orientation'))
        return `(${feature.includes('portrait') ? 'max' : 'min'}-aspect-ratio: ${columns}/1)`
      return /width|aspect-ratio/.test(feature)
        ? feature.replace(/(?<![\d.]|\/ ?)[\d.]+/g, (size) => String(Number(size) * columns))
        : feature
    })
    if (scaled !== list.mediaText) list.mediaText = scaled
  }
}
