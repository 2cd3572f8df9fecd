import { picture } from '#app/lib/publication/text-writer.ts'
import { hideNotes } from '#app/platform/reader/document/hidden-notes.ts'
import { xhtml } from '#app/platform/reader/document/sanitize.ts'
import { keepLettersVisible } from './book-colors.ts'
import { type Flow, type Page, pageIn, pageRules } from './columns.ts'
import {
  breakTallBlocks,
  fillFirstPage,
  fitLines,
  fitTallPictures,
  joinBreaks,
  unplaceLines,
} from './line-fitting.ts'
import { addBreaks, hasColumnBreaks } from './missing-breaks.ts'
import {
  fitWideBoxes,
  fitWideParts,
  joinLongColumns,
  keepNumbersBeside,
  limitPictures,
  keepSpecialTypefaces,
  scaleMediaQueries,
  widenLetters,
} from './page-fitting.ts'
import type { PageDocument, PaneNeeds, LayoutSettings } from './pane.ts'
import { addMissingDirection } from './text-direction.ts'

const LONGEST_FONT_WAIT_MS = 1500

/** Waits for the fonts, which the browser loads when text uses them. One that never arrives must not block the text. */
async function fontsReady({ body, fonts }: Document): Promise<void> {
  body.getBoundingClientRect()
  if (fonts.status === 'loading')
    await Promise.race([fonts.ready, new Promise((done) => setTimeout(done, LONGEST_FONT_WAIT_MS))])
}

/** Lays out a chapter in pages that fill the frame, or as one long page to scroll. */
export async function layOutChapter(
  { doc, text }: PageDocument,
  frame: HTMLElement,
  { book, container, section, direction, layoutSettings: first }: PaneNeeds,
) {
  const { side, scrolled, chapters } = section
  const { href, properties } = book.manifest.readingOrder[chapters[0]!]!
  const language = [book.manifest.metadata.language ?? ''].flat()[0]!
  let layoutSettings = first

  widenLetters(doc)
  keepSpecialTypefaces(doc)
  joinLongColumns(doc)
  keepNumbersBeside(doc)
  const sheet = () => doc.createElement('style')
  const [before, after, pages] = [sheet(), sheet(), sheet()]
  doc.head.prepend(before)
  doc.head.append(after, pages)
  doc.documentElement.append(doc.createElementNS(xhtml, 'lectern-end'))
  /** A hidden view has no size, so that of the window is used. */
  const viewSize = () => ({
    width: container.clientWidth || innerWidth,
    height: container.clientHeight || innerHeight,
  })
  function applyStyles() {
    const { width, height } = viewSize()
    const column = {
      width: Math.min(layoutSettings.maxColumnWidth, width / layoutSettings.columns) * 0.92,
      height,
    }
    ;[before.textContent, after.textContent] = layoutSettings.styles(column, language)
    for (const face of layoutSettings.faces) doc.fonts.add(face)
    if (layoutSettings.background) keepLettersVisible(doc, layoutSettings.background)
  }
  const removeFonts = () => {
    for (const face of layoutSettings.faces) doc.fonts.delete(face)
  }
  applyStyles()
  // Chapters share the fonts: one that kept them would never be removed from memory
  doc.defaultView!.addEventListener('pagehide', removeFonts)
  hideNotes(doc, href)
  addMissingDirection(doc, text.text)

  const { writingMode, direction: textDirection } = doc.defaultView!.getComputedStyle(doc.body)
  const vertical = writingMode.startsWith('vertical')
  const rightToLeft = !vertical && textDirection === 'rtl'
  /** A cover or a full-page picture is centred, however wide the window is. */
  const pictureOnly = !vertical && !scrolled && text.text.trim() === picture
  const isCentered = properties?.centered === true
  doc.body.classList.toggle('lectern-picture', pictureOnly)
  doc.body.classList.toggle('lectern-centered', isCentered && !vertical)
  // Covers made by a common tool request to be stretched
  if (pictureOnly) doc.querySelector('svg')?.setAttribute('preserveAspectRatio', 'xMidYMid meet')

  let page: Page
  function layOut() {
    const { width, height } = viewSize()
    const columns = vertical || pictureOnly || isCentered ? 1 : layoutSettings.columns
    const maxColumnWidth = pictureOnly ? width : Math.min(layoutSettings.maxColumnWidth, width / columns)
    const flow: Flow = { vertical, scrolled, columns, maxColumnWidth }
    page = pageIn({ width, height }, flow)
    pages.textContent = pageRules(page, flow)
    scaleMediaQueries(doc, page.columns)
    Object.assign(frame.style, {
      left: `${Math.round((width - page.width) / 2)}px`,
      top: `${Math.round((height - page.height) / 2)}px`,
      width: `${page.width}px`,
      height: `${page.height}px`,
    })
    const beginsSecond = side === (direction === 'rtl' ? 'left' : 'right')
    doc.body.classList.toggle('lectern-second-column', beginsSecond && columns > 1)
  }
  /** Centres vertical text that doesn't fill the page, which would otherwise leave all free space on one side. */
  function centerLines() {
    const { style } = doc.body
    style.removeProperty('padding-block-start')
    const rects = [...text.rangeOf(0, text.text.length).getClientRects()].filter(({ width }) => width)
    const left = Math.min(...rects.map((rect) => rect.left))
    const right = Math.max(...rects.map((rect) => rect.right))
    const beside = Math.abs((left + right - page.width) / 2)
    const isOnePage = rects.every(({ top }) => top < page.height)
    if (isOnePage) style.setProperty('padding-block-start', `${page.gap / 2 + beside}px`, 'important')
  }
  const fit = () => {
    if (scrolled) {
      const { paddingLeft, paddingRight } = doc.defaultView!.getComputedStyle(doc.body)
      const margins = parseFloat(paddingLeft) + parseFloat(paddingRight)
      fitWideBoxes(doc, vertical, vertical ? page.height : page.width - parseFloat(paddingLeft))
      fitWideParts(doc, vertical ? page.height : doc.body.clientWidth - margins, Infinity)
      return fitLines(doc, vertical)
    }
    const column = page.width / page.columns - page.gap
    if (!vertical) unplaceLines(doc, column, page.height)
    fitWideBoxes(doc, vertical, vertical ? page.height : column + page.gap / 2)
    fitWideParts(doc, vertical ? page.height : column, vertical ? Infinity : page.height * 0.9)
    breakTallBlocks(doc, vertical, vertical ? column : page.height)
    fitLines(doc, vertical)
    if (vertical && isCentered) centerLines()
    if (!vertical) fitTallPictures(doc, page.height)
    const start = Math.max(0, text.text.search(/\S/))
    if (!doc.body.classList.contains('lectern-second-column'))
      fillFirstPage(doc, vertical, text.rangeOf(start, start + 1))
  }
  if (!scrolled) joinBreaks(doc)
  if (!scrolled && !hasColumnBreaks()) addBreaks(doc)
  layOut()
  limitPictures(doc, vertical)
  // A font that loads later would move the lines after places have been looked up
  await fontsReady(doc)
  // The book's own margins can leave no room for the middle
  if (pictureOnly && doc.body.getClientRects().length > 1) doc.body.classList.remove('lectern-picture')
  fit()

  return {
    /** Lines run from top to bottom. */
    vertical,
    rightToLeft,
    /** Scrolled lines, or pages, follow each other from right to left. */
    backwards: scrolled ? writingMode === 'vertical-rl' : rightToLeft,
    page: () => page,
    update(next: LayoutSettings) {
      removeFonts()
      layoutSettings = next
      applyStyles()
      layOut()
      fit()
    },
  }
}
