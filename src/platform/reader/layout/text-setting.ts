import { picture } from '#app/lib/publication/text-writer.ts'
import { type Flow, type Page, pageIn, pageRules } from './columns.ts'
import { hideNotes } from '#app/platform/reader/document/hidden-notes.ts'
import { breakTallBlocks, fillFirstPage, fitLines, fitTallPictures, joinBreaks } from './line-fitting.ts'
import {
  fitWideParts,
  holdPictures,
  keepTypefacesApart,
  scaleMediaQueries,
  widenLetters,
} from './page-fitting.ts'
import type { PageDocument, PaneNeeds, Setting } from './pane.ts'

/** Fonts are asked for once there are lines that need them. One that never comes must not hold the text back. */
async function fontsReady({ body, fonts }: Document): Promise<void> {
  body.getBoundingClientRect()
  if (fonts.status === 'loading')
    await Promise.race([fonts.ready, new Promise((done) => setTimeout(done, 1500))])
}

/** Sets a chapter as its reader wants it: in pages that fill the frame, or as one endless page. */
export async function setText(
  { doc, text }: PageDocument,
  frame: HTMLElement,
  { book, container, stretch, direction, setting: first }: PaneNeeds,
) {
  const { side, scrolled, chapters } = stretch
  const { href, properties } = book.manifest.readingOrder[chapters[0]!]!
  const language = [book.manifest.metadata.language ?? ''].flat()[0]!
  let setting = first

  widenLetters(doc)
  keepTypefacesApart(doc)
  const sheet = () => doc.createElement('style')
  const [before, after, pages] = [sheet(), sheet(), sheet()]
  doc.head.prepend(before)
  doc.head.append(after, pages)
  /** Out of sight there is none, and the window's must do until the view is shown. */
  const room = () => ({
    width: container.clientWidth || innerWidth,
    height: container.clientHeight || innerHeight,
  })
  function dress() {
    const { width, height } = room()
    const column = { width: Math.min(setting.measure, width / setting.columns) * 0.92, height }
    ;[before.textContent, after.textContent] = setting.styles(column, language)
    for (const face of setting.faces) doc.fonts.add(face)
  }
  const undress = () => {
    for (const face of setting.faces) doc.fonts.delete(face)
  }
  dress()
  // typefaces outlive the chapters that they are shown in, and hold on to each that has gone without giving them back
  doc.defaultView!.addEventListener('pagehide', undress)
  hideNotes(doc, href)

  const { writingMode, direction: textDirection } = doc.defaultView!.getComputedStyle(doc.body)
  const vertical = writingMode.startsWith('vertical')
  const rightToLeft = !vertical && textDirection === 'rtl'
  /** A cover, a plate: alone in the middle, however wide the window is. */
  const pictureOnly = !vertical && !scrolled && text.text.trim() === picture
  const isCentered = properties?.centered === true
  doc.body.classList.toggle('lectern-picture', pictureOnly)
  doc.body.classList.toggle('lectern-centered', isCentered && !vertical)
  // covers made by a common tool ask to be stretched
  if (pictureOnly) doc.querySelector('svg')?.setAttribute('preserveAspectRatio', 'xMidYMid meet')

  let page: Page
  function layOut() {
    const { width, height } = room()
    const columns = vertical || pictureOnly || isCentered ? 1 : setting.columns
    const measure = pictureOnly ? width : Math.min(setting.measure, width / columns)
    const flow: Flow = { vertical, scrolled, columns, measure }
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
  /** Lines from top to bottom follow each other sideways: what doesn't fill the page leaves room on one side of it. */
  function centerLines() {
    const { style } = doc.body
    style.paddingBlockStart = '1px'
    const rects = [...text.rangeOf(0, text.text.length).getClientRects()].filter(({ width }) => width)
    const left = Math.min(...rects.map((rect) => rect.left))
    const right = Math.max(...rects.map((rect) => rect.right))
    const beside = Math.abs((left + right - page.width) / 2)
    const isOnePage = rects.every(({ top }) => top < page.height)
    style.paddingBlockStart = isOnePage ? `${1 + beside}px` : ''
  }
  const fit = () => {
    if (scrolled) {
      fitWideParts(doc, vertical ? page.height : doc.body.clientWidth, Infinity)
      return fitLines(doc, vertical)
    }
    const column = page.width / page.columns - page.gap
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
  layOut()
  holdPictures(doc, vertical)
  // places are looked for in lines that stay where they are
  await fontsReady(doc)
  // the book's own margins can leave no room for the middle
  if (pictureOnly && doc.body.getClientRects().length > 1) doc.body.classList.remove('lectern-picture')
  fit()

  return {
    /** Lines run from top to bottom. */
    vertical,
    rightToLeft,
    /** Scrolled lines, or pages, follow each other from right to left. */
    backwards: scrolled ? writingMode === 'vertical-rl' : rightToLeft,
    page: () => page,
    change(next: Setting) {
      undress()
      setting = next
      dress()
      layOut()
      fit()
    },
  }
}
