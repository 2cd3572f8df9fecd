type Rules = { readonly cssRules: CSSRuleList }
/** Of a book's style sheets, with what they import and what holds only under conditions. */
function rulesIn(sheet: Rules): CSSRule[] {
  let rules: CSSRule[]
  try {
    rules = [...sheet.cssRules]
  } catch {
    // it lies outside the book, and was never loaded
    return []
  }
  return rules.flatMap((rule) => {
    const inner =
      (rule as CSSImportRule).styleSheet ?? ('cssRules' in rule ? (rule as CSSGroupingRule) : null)
    return inner ? [rule, ...rulesIn(inner)] : [rule]
  })
}

const firstFamily = ({ style }: CSSStyleRule | CSSFontFaceRule) =>
  style.getPropertyValue('font-family').split(',')[0]!.replace(/["']/g, '').trim().toLowerCase()

/**
 * Readers choose the typeface of the text. What a book sets apart in one that it brings itself, a letter, a shop's sign,
 * keeps it.
 */
export function keepTypefacesApart(doc: Document): void {
  const rules = [...doc.styleSheets].flatMap(rulesIn)
  const { CSSFontFaceRule: FontFace } = doc.defaultView!
  const isFace = (rule: CSSRule): rule is CSSFontFaceRule => rule instanceof FontFace
  const brought = new Set(rules.filter(isFace).map(firstFamily))
  if (!brought.size) return
  const most = Math.max(100, doc.body.textContent.length / 4)
  for (const rule of rules as CSSStyleRule[]) {
    // a selector with a namespace means nothing outside its style sheet
    if (!rule.selectorText || /\w\|\w/.test(rule.selectorText) || !brought.has(firstFamily(rule))) continue
    const parts = [...doc.querySelectorAll(rule.selectorText)]
    const length = parts.reduce((sum, part) => sum + part.textContent.length, 0)
    if (length > most || parts.some((part) => part.contains(doc.body))) continue
    for (const part of parts) part.classList.add('lectern-typeface')
  }
}

/** Latin letters as wide as Japanese ones, which Chromium's styles can't ask for. */
export function widenLetters(doc: Document): void {
  const rules = [...doc.styleSheets].flatMap(rulesIn) as CSSStyleRule[]
  // the whole text of a rule can hold a typeface, and takes long to write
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

/** Pictures stay within their column, though some books let them grow beyond it. */
export function holdPictures(doc: Document, vertical: boolean): void {
  const most = vertical ? 'max-height' : 'max-width'
  for (const picture of doc.querySelectorAll<HTMLElement>('img, svg, video'))
    if (/^(none|0px)$/.test(doc.defaultView!.getComputedStyle(picture).getPropertyValue(most)))
      picture.style.setProperty(most, '100%', 'important')
}

const lines = 'lectern-lines'
const aroundLines = 'lectern-around-lines'
/** A formula that stands by itself can break between its terms, where they are no single fraction or matrix. */
function breakFormula(part: Element): void {
  const around: Element[] = []
  let row = part
  while (row.firstElementChild && (row.children.length === 1 || row.localName === 'semantics')) {
    around.push(row)
    row = row.firstElementChild
  }
  if (part.getAttribute('display') !== 'block' || !/^(math|mrow|mstyle)$/.test(row.localName)) return
  // a brace grows only with what stands in the same line
  if (row.querySelector('mtable')) return
  row.classList.add(lines)
  for (const element of around) element.classList.add(aroundLines)
}
/** A table can go on in the next column, and a formula's content be wider than its box. */
const widthOf = (part: Element) =>
  Math.max(0, part.scrollWidth, ...[...part.getClientRects()].map(({ width }) => width))

/** Smaller than so much of the size that the reader chose, they can't be read: what still doesn't fit is scrolled. */
const smallest = 0.7

/** Tables and formulas don't flow into the next line, and a formula not onto the next page. They shrink until they fit. */
export function fitWideParts(doc: Document, column: number, pageHeight: number): void {
  const parts = [...doc.querySelectorAll<HTMLElement>('table, math')].filter(
    (part) => !part.parentElement?.closest('table, math'),
  )
  for (const row of doc.querySelectorAll(`.${lines}, .${aroundLines}`))
    row.classList.remove(lines, aroundLines)
  for (const part of parts) {
    part.style.removeProperty(part.localName === 'math' ? 'font-size' : 'zoom')
    part.classList.remove('lectern-scrolls')
  }
  const widths = parts.map(widthOf)
  const heights = parts.map((part) => part.getBoundingClientRect().height)
  parts.forEach((part, index) => {
    let share = column / widths[index]!
    const isFormula = part.localName === 'math'
    if (isFormula && share < smallest) {
      breakFormula(part)
      share = column / widthOf(part)
    } else if (isFormula) share = Math.min(share, pageHeight / heights[index]!)
    if (share >= 0.995) return
    if (isFormula) part.style.fontSize = `${share < smallest ? smallest : share * 0.96}em`
    else part.style.zoom = String(Math.max(smallest, share))
    if (share < smallest) part.classList.add('lectern-scrolls')
  })
}

const askedMedia = new WeakMap<MediaList, string>()
/** The frame is as wide as all its columns, and a book that asks for the page's width means one of them. */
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
