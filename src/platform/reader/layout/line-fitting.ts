import { divideTable, hasColumnBreaks, isForced, styleOf } from './missing-breaks.ts'

/* Corrections that need to measure the laid-out text. Each measures everything first and writes afterwards, which costs at most one more layout. */

const headings = 'h1, h2, h3, h4, h5, h6'
const blocks = `p, li, dd, dt, blockquote, div, figcaption, address, section, aside, ${headings}`
const verse = ['verse', 'poem', 'poetry', 'stanza', 'song']
  .map((word) => `[class*="${word}" i], [*|type*="${word}"]`)
  .join(', ')
/** Justified lines that are shorter than this multiple of the font size have ugly gaps. */
const shortestJustified = 14
/** If something unbreakable takes more than this fraction of a line, justified lines around it have ugly gaps. */
const longestInJustified = 0.4
const smallestHeading = 0.6

export function removeClass(doc: Document, name: string) {
  for (const element of doc.querySelectorAll(`.${name}`)) element.classList.remove(name)
}

/**
 * Makes the text of an element smaller, also where the book gives its size in points. Not with `zoom`, as WebKit then gives
 * wrong places for it.
 */
export function shrink(element: HTMLElement, name: 'lectern-shrunk' | 'lectern-small', share: number): void {
  element.style.setProperty('--share', String(share))
  element.style.setProperty('--size', `${parseFloat(styleOf(element).fontSize) * share}px`)
  element.classList.add(name)
}

/** Counts the line breaks that the book itself has in each block. */
function countBreaks(doc: Document): Map<Element | null, number> {
  const counts = new Map<Element | null, number>()
  for (const found of doc.querySelectorAll('br')) {
    const block = found.parentElement!.closest(blocks)
    counts.set(block, (counts.get(block) ?? 0) + 1)
  }
  return counts
}
const holdsBlocks = (block: Element) => block.querySelector(blocks) !== null

/** In characters. Lines of verse are rarely longer than the second, and nearly all lines below the first are verse. */
const verseLength = { usual: 80, longest: 200 }
const sentenceEnd = /[.!?…:—–。！？)\]]["'”’»」』)\]]*$/
/** Returns whether many lines end within a sentence, as paragraphs never do. */
const breakSentences = (lines: string[]) =>
  lines.filter((line) => !sentenceEnd.test(line.trim())).length >= Math.max(2, lines.length / 3)

/** Returns whether the book marks a block as verse, or breaks its lines itself. */
function isVerse(block: Element, breaks: number): boolean {
  const first = block.firstElementChild
  const lines =
    first?.localName === 'span' && styleOf(first).display === 'block' ? block.childElementCount : 0
  const count = Math.max(breaks && breaks + 1, lines)
  if (count > 1 && !holdsBlocks(block)) {
    const length = block.textContent.length / count
    if (length < verseLength.usual) return true
    const written = () => block.innerHTML.split(/<br\b[^>]*>/).map((line) => line.replace(/<[^>]*>/g, ''))
    if (breaks && length < verseLength.longest && breakSentences(written())) return true
  }
  return block.textContent.length < 400 && block.closest(verse) !== null
}
/** Returns the paragraphs that are single lines of verse, which many books don't mark. */
function findVerseLines(doc: Document): Set<Element> {
  const found = new Set<Element>()
  let stanza: Element[] = []
  const endStanza = () => {
    if (stanza.length > 2 && breakSentences(stanza.map((line) => line.textContent)))
      for (const line of stanza) found.add(line)
    stanza = []
  }
  for (const line of doc.body.querySelectorAll('p, div')) {
    const { length } = line.textContent.trim()
    const isShort = length > 0 && length < verseLength.usual * 1.25 && !holdsBlocks(line)
    const last = stanza.at(-1)
    if (last && (!isShort || last.nextElementSibling !== line)) endStanza()
    if (isShort) stanza.push(line)
  }
  endStanza()
  return found
}

/** Returns the rectangles of floating pictures, tables and boxes. */
const floatsIn = (doc: Document) =>
  [...doc.body.querySelectorAll<HTMLElement>('img, svg, table, figure, aside, div')]
    .filter((element) => styleOf(element).float !== 'none')
    .flatMap((element) => [...element.getClientRects()])
/** Returns how much width a block's text loses to floating elements beside it. */
function widthOfFloats(block: Element, floats: DOMRect[]): number {
  const lines = [...block.getClientRects()]
  const isBeside = ({ left, right, top, bottom, width }: DOMRect) =>
    lines.some(
      (box) =>
        box.top < bottom && box.bottom > top && box.left < right && box.right > left && box.width > width,
    )
  return Math.max(0, ...floats.filter(isBeside).map(({ width }) => width))
}

/**
 * Returns the width of the longest web address or formula in a block. They can't be broken, and leave the previous line
 * half empty.
 */
function longestUnbroken(block: Element, letter: number): number {
  const addresses = block.textContent.match(/[!-~]{12,}/g)?.filter((word) => /[./@_=&?]\w/.test(word)) ?? []
  const formulas = [...block.querySelectorAll('math')].map((each) => each.getBoundingClientRect().width)
  // A letter is about half as wide as it is high
  return Math.max(0, ...formulas, ...addresses.map(({ length }) => (length * letter) / 2))
}

/** Stops justifying verse and narrow blocks, and breaks words that are longer than a line. A heading with such a word shrinks first. */
export function fitLines(doc: Document, vertical: boolean): void {
  for (const name of ['lectern-break-words', 'lectern-ragged', 'lectern-shrunk']) removeClass(doc, name)
  const letter = parseFloat(styleOf(doc.documentElement).fontSize)
  const shortest = letter * shortestJustified
  const breaks = countBreaks(doc)
  const verseLines = vertical ? new Set() : findVerseLines(doc)
  const floats = vertical ? [] : floatsIn(doc)
  const all = [doc.body, ...doc.body.querySelectorAll<HTMLElement>(blocks)]
  const measured = all.map((block) => {
    const room = vertical ? block.clientHeight : block.clientWidth
    const needed = vertical ? block.scrollHeight : block.scrollWidth
    const inVerse = !vertical && (verseLines.has(block) || isVerse(block, breaks.get(block) ?? 0))
    const hasGaps = () =>
      inVerse ||
      room < shortest ||
      (!holdsBlocks(block) &&
        (room - widthOfFloats(block, floats) < shortest ||
          longestUnbroken(block, letter) > room * longestInJustified))
    const ragged = !vertical && room > 0 && styleOf(block).textAlign === 'justify' && hasGaps()
    return { block, inVerse, ragged, share: needed > room + 1 ? room / needed : 1 }
  })
  const overflowing = measured.filter(({ share }) => share < 1).map(({ block }) => block)
  for (const { block, inVerse, ragged } of measured) {
    if (inVerse) block.classList.add('lectern-verse')
    if (ragged) block.classList.add('lectern-ragged')
  }
  // A block seems to overflow when one inside it does, but its own words must stay whole
  const holdsOverflow = new Set(overflowing.map((block) => block.parentElement?.closest(`body, ${blocks}`)))
  for (const { block, share } of measured) {
    const hasOwnText = () =>
      [...block.childNodes].some((node) => node.nodeType === Node.TEXT_NODE && node.textContent!.trim())
    if (share === 1 || (holdsOverflow.has(block) && !hasOwnText())) continue
    block.classList.add('lectern-break-words')
    if (block.matches(headings)) shrink(block, 'lectern-shrunk', Math.max(smallestHeading, share * 0.97))
  }
}

/** Returns whether a box has only lines with places of their own, as converters of PDF make them. */
const holdsPlacedLines = (box: Element): boolean =>
  box.firstElementChild !== null &&
  [...box.childNodes].every((node) => node.nodeType !== Node.TEXT_NODE || !node.nodeValue!.trim()) &&
  [...box.children].every(
    (child) => /^(absolute|fixed)$/.test(styleOf(child).position) || holdsPlacedLines(child),
  )
/** Sets the lines of boxes that don't fit on a page below each other, in the order of the text. */
export function unplaceLines(doc: Document, column: number, page: number): void {
  removeClass(doc, 'lectern-unplaced')
  const isTooLarge = ({ offsetWidth, offsetHeight }: HTMLElement) =>
    offsetWidth > column || offsetHeight > page
  const found = [...doc.body.querySelectorAll<HTMLElement>('div, section')].filter(
    (box) => isTooLarge(box) && holdsPlacedLines(box),
  )
  for (const box of found) box.classList.add('lectern-unplaced')
}

/**
 * Makes boxes that are taller than a page continue on the next one, because browsers never divide scroll boxes and
 * inline blocks.
 */
export function breakTallBlocks(doc: Document, vertical: boolean, page: number): void {
  for (const name of ['lectern-breakable', 'lectern-unboxed']) removeClass(doc, name)
  const repairs: [Element, string][] = []
  const tables: (() => void)[] = []
  const dividesTables = hasColumnBreaks()
  const visit = (parent: Element) => {
    for (const child of parent.children) {
      // Only HTML has a size of this kind; pictures and formulas are fitted elsewhere
      if (!('offsetHeight' in child) || child.matches('img, video, .lectern-scrolls')) continue
      const { offsetWidth, offsetHeight, clientHeight, scrollWidth, scrollHeight } = child as HTMLElement
      const size = vertical ? Math.max(offsetWidth, scrollWidth) : Math.max(offsetHeight, scrollHeight)
      const isInline = !clientHeight && parent.clientHeight > page && child.firstElementChild !== null
      if (size <= page && !isInline) continue
      const { display, overflowY, contain } = styleOf(child)
      if (offsetHeight > 1 && (overflowY !== 'visible' || contain !== 'none'))
        repairs.push([child, 'lectern-breakable'])
      const isTable = !dividesTables && display.endsWith('table') && size > page
      if (isTable && child.localName === 'table')
        tables.push(divideTable(child as HTMLTableElement, vertical, page))
      else if (isTable || (display.startsWith('inline-') && size > page))
        repairs.push([child, 'lectern-unboxed'])
      visit(child)
    }
  }
  visit(doc.body)
  for (const [element, name] of repairs) element.classList.add(name)
  for (const divide of tables) divide()
}

const sidesOf = (element: Element) => {
  const style = styleOf(element)
  return [
    'margin-top',
    'margin-bottom',
    'padding-top',
    'padding-bottom',
    'border-top-width',
    'border-bottom-width',
  ].reduce((sum, name) => sum + Math.max(0, parseFloat(style.getPropertyValue(name)) || 0), 0)
}
/** Shrinks pictures that fill the page, so that their margins fit on it too: else there would be a blank page. */
export function fitTallPictures(doc: Document, page: number): void {
  const pictures = [...doc.querySelectorAll<HTMLElement>('img, svg, video')]
  for (const picture of pictures) picture.style.removeProperty('--room')
  const tall = pictures.filter((picture) => picture.getBoundingClientRect().height > page * 0.75)
  const rooms = tall.map((picture) => {
    let taken = sidesOf(picture)
    for (let around = picture.parentElement; around && around !== doc.body; around = around.parentElement)
      taken += sidesOf(around)
    // In a line, a picture is on the baseline, above the space for descenders
    const { display, fontSize } = styleOf(picture)
    return Math.max(page * 0.6, page - taken - (display === 'inline' ? parseFloat(fontSize) : 0))
  })
  tall.forEach((picture, index) => picture.style.setProperty('--room', `${Math.floor(rooms[index]!)}px`))
}

const shownWithoutText = 'img, svg, video, audio, hr, math, object, input, table'
/** Returns the next text or element. */
function nextOf(element: Element): Node | undefined {
  for (let from: Element | null = element; from && from.localName !== 'body'; from = from.parentElement)
    for (let next = from.nextSibling; next; next = next.nextSibling)
      if (next.nodeType === Node.ELEMENT_NODE || next.nodeValue!.trim()) return next
}
/** An empty element that asks for page breaks before and after it would get a page of its own. The next element gets the break. */
export function joinBreaks(doc: Document): void {
  for (const mark of doc.body.querySelectorAll('div, p, section, span')) {
    if (mark.childElementCount > 2 || mark.textContent.trim() || mark.querySelector(shownWithoutText))
      continue
    const { breakBefore, breakAfter, display } = styleOf(mark)
    if (display === 'inline' || (!isForced(breakBefore) && !isForced(breakAfter))) continue
    const next = nextOf(mark)
    if (next?.nodeType === Node.TEXT_NODE) {
      mark.classList.add('lectern-new-page')
      ;(mark as HTMLElement).style.setProperty('break-after', 'auto', 'important')
    } else {
      mark.classList.add('lectern-start')
      ;(next as Element | undefined)?.classList.add('lectern-new-page')
    }
  }
  joinPageNumbers(doc)
}

/** Keeps a printed page number with the heading that follows it, when the heading begins a new page. */
function joinPageNumbers(doc: Document): void {
  for (const number of doc.body.querySelectorAll('[*|type~="pagebreak"], [role="doc-pagebreak"]')) {
    let line = number
    while (line.parentElement !== doc.body && line.parentElement?.textContent.trim() === number.textContent)
      line = line.parentElement
    const next = nextOf(line)
    if (line === number || next?.nodeType !== Node.ELEMENT_NODE) continue
    // A section begins a page when its first element does
    for (let first = next as Element | null; first; first = first.firstElementChild) {
      if (!isForced(styleOf(first).breakBefore)) continue
      line.classList.add('lectern-new-page')
      ;(first as HTMLElement).style.setProperty('break-before', 'avoid', 'important')
    }
  }
}

/** Removes the breaks, then the margins, that push a chapter's first words off its first page. */
export function fillFirstPage(doc: Document, vertical: boolean, firstWords: Range): void {
  const isPushedOff = () => {
    const [page] = doc.body.getClientRects()
    const words = [...firstWords.getClientRects()].find(({ width, height }) => width && height)
    if (!page || !words) return false
    return vertical ? words.top >= page.bottom : words.left >= page.right || words.right <= page.left
  }
  for (const name of ['lectern-start', 'lectern-flush']) {
    if (!isPushedOff()) return
    const start = firstWords.startContainer
    const first = start.childNodes[firstWords.startOffset] ?? start
    for (const element of [doc.body, ...doc.body.querySelectorAll('*')]) {
      if (first.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING) break
      element.classList.add(name)
    }
  }
}
