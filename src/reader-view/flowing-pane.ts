import type { LoadedChapter } from './chapter-loader.ts'
import { createColumns, type Relocation } from './layout-library.ts'
import { picture } from './chapter-text.ts'
import { hiddenNoteAround, hideNotes, showNoteAround } from './hidden-notes.ts'
import { fitWideParts, keepTypefacesApart, widenLetters } from './page-fitting.ts'
import type { Size } from './page-size.ts'
import { openScroller } from './scroller.ts'
import { pageDocument, type Anchor, type PageDocument, type Pane, type PaneNeeds } from './pane.ts'

/** A font that never comes must not hold the text back. */
const fontsReady = ({ fonts, defaultView }: Document) =>
  Promise.race([defaultView && fonts.ready, new Promise((done) => setTimeout(done, 1500))])
const nextFrame = () => new Promise((done) => requestAnimationFrame(done))
/**
 * Until an element was drawn once, a frame in it has no width, and a chapter that is laid out there takes ten times as
 * long. A window out of sight draws nothing.
 */
const drawnOnce = () =>
  Promise.race([nextFrame().then(nextFrame), new Promise((done) => setTimeout(done, 100))])

/** How far the library's idea of where a page begins can be off: a word, or blanks at the end of the page before. */
const farthestOff = 400

/** A chapter whose text flows over as many pages as it needs. */
export async function openFlowingPane(needs: PaneNeeds, loading: Promise<LoadedChapter[]>): Promise<Pane> {
  const { container, stretch, direction, onMoved } = needs
  const { scrolled } = stretch
  const { href, properties } = needs.book.manifest.readingOrder[stretch.chapters[0]!]!
  const isCentered = properties?.centered === true
  const columns = createColumns()
  const language = [needs.book.manifest.metadata.language ?? ''].flat()[0]!
  let { setting } = needs
  let pane: Pane | undefined
  let page: PageDocument | undefined
  let vertical = false
  /** A cover, a plate: alone in the middle, however wide the window is. */
  let pictureOnly = false
  /** What the library takes to be on the page, and the page that it settled on last: while it slides, another one counts. */
  let shown: Range | null = null
  let at = 1
  /** How long a page, and all of them, were then. */
  let laidOut = ''
  const extent = () => `${columns.size} ${columns.viewSize}`
  /** The window has changed, and the library is yet to follow: for a moment, nothing stands where it should. */
  const isUnsettled = () => laidOut !== extent()
  let first: number | undefined
  let asked = false
  let closed = false

  // the library follows fingers on its own, but not where text runs against the book's direction
  columns.snap = () => {}
  columns.scrollBy = () => {}
  // the app takes the view off its screen before it says so, and then there is no text to lay out
  const render = columns.render.bind(columns)
  columns.render = () => {
    if (columns.isConnected) render()
  }
  columns.addEventListener('load', (event) => {
    const { doc } = (event as CustomEvent<{ doc: Document }>).detail
    page = pageDocument(stretch.chapters[0]!, doc)
    widenLetters(doc)
    keepTypefacesApart(doc)
    hideNotes(doc, href)
  })
  columns.addEventListener('relocate', (event) => {
    shown = (event as CustomEvent<Relocation>).detail.range
    at = columns.page
    laidOut = extent()
    first = undefined
    if (!asked && pane) onMoved(pane)
  })

  /** By how many pages the text stands beside its place, while a finger or a turn moves it. */
  let offset = 0
  // reading aids and the browser's own search bring what they found into view, wherever that lies between two pages
  columns.addEventListener('scroll', () => {
    if (
      !pane ||
      closed ||
      scrolled ||
      offset ||
      isUnsettled() ||
      Math.abs(columns.start - at * columns.size) < 2
    )
      return
    moveTo(partOf(Math.min(Math.max(columns.page, 1), lastPage())))
    onMoved(pane)
  })

  /** The room beside the text. */
  const gap = (width: number, height: number) => {
    if (!vertical) return width < 500 ? '6.5%' : '7%'
    // the library counts it from the page's height then, and forgets it when it looks for a place that is scrolled to
    return scrolled ? '0%' : `${(width * 4.5) / height}%`
  }
  const place = () => {
    const { width, height } = container.getBoundingClientRect()
    const count = vertical || pictureOnly || isCentered ? 1 : setting.columns
    const measure = vertical ? height : pictureOnly ? width : Math.min(setting.measure, width / count)
    const attributes: Record<string, string> = {
      margin: '0px',
      gap: gap(width, height),
      'max-column-count': String(count),
      'max-inline-size': `${Math.floor(measure)}px`,
      'max-block-size': '1600px',
      ...(scrolled && { flow: 'scrolled' }),
    }
    for (const [name, value] of Object.entries(attributes))
      if (columns.getAttribute(name) !== value) columns.setAttribute(name, value)
  }
  const dress = () => {
    const { width, height } = container.getBoundingClientRect()
    const column: Size = { width: Math.min(setting.measure, width / setting.columns) * 0.92, height }
    columns.setStyles(setting.styles(column, language))
  }

  container.append(columns)
  place()
  const [[loaded]] = await Promise.all([loading, drawnOnce()])
  columns.open({ dir: direction, sections: [{ load: () => loaded!.address }] })
  dress()
  await columns.goTo({ index: 0, anchor: 0 })
  const document = page!
  const { doc, text } = document
  // places are looked for in lines that stay where they are
  await fontsReady(doc)
  vertical = doc.defaultView!.getComputedStyle(doc.body).writingMode.startsWith('vertical')
  pictureOnly = !vertical && !scrolled && text.text.trim() === picture
  doc.body.classList.toggle('lectern-picture', pictureOnly)
  doc.body.classList.toggle('lectern-centered', isCentered && !vertical)
  // covers made by a common tool ask to be stretched
  if (pictureOnly) doc.querySelector('svg')?.setAttribute('preserveAspectRatio', 'xMidYMid meet')
  if (vertical || pictureOnly) place()
  // the book's own margins can leave no room for the middle
  if (pictureOnly && columns.pages > 3) doc.body.classList.remove('lectern-picture')
  const fit = () => {
    const beginsSecond = stretch.side === (direction === 'rtl' ? 'left' : 'right') && !vertical
    doc.body.classList.toggle('lectern-second-column', beginsSecond && setting.columns > 1 && !pictureOnly)
    const width = parseFloat(doc.defaultView!.getComputedStyle(doc.documentElement).columnWidth)
    if (width) fitWideParts(doc, width)
  }
  fit()
  const rightToLeft = !vertical && columns.getAttribute('dir') === 'rtl'

  /** How many pages lie before a character; none for what can't be seen at all. */
  function pagesBefore(character: number): number | undefined {
    const rects = text.rangeOf(character, character + 1).getClientRects()
    const rect = [...rects].find(({ width, height }) => width > 0 && height > 0)
    if (!rect) return
    const { size } = columns
    if (vertical !== scrolled) return (rect.top + rect.height / 2) / size
    const x = (rect.left + rect.width / 2) / size
    return rightToLeft || (vertical && scrolled) ? columns.viewSize / size - (scrolled ? 0 : 2) - x : x
  }
  const isShown = (character: number) => {
    const pages = pagesBefore(character)
    if (pages === undefined) return false
    const start = scrolled ? columns.start / columns.size : at - 1
    return pages >= start && pages < start + 1
  }
  function findFirst(): number {
    if (!shown) return 0
    const guess = text.characterAt(shown.startContainer, shown.startOffset)
    const isBlank = (character: number) => /\s/.test(text.text[character] ?? '')
    let found = guess
    while (found < guess + farthestOff && (isBlank(found) || !isShown(found))) found++
    if (found === guess + farthestOff) return guess
    while (found > 0 && !isBlank(found - 1) && isShown(found - 1)) found--
    return found
  }

  /** Of those that hold anything: margins alone can fill more. */
  function lastPage(): number {
    const last = columns.pages - 2
    // behind notes that aren't shown
    let end = text.text.trimEnd().length
    for (;;) {
      const note = end && hiddenNoteAround(text.rangeOf(end - 1, end).startContainer)
      if (!note) break
      end = text.text.slice(0, text.characterAt(note, 0)).trimEnd().length
    }
    const before = pagesBefore(end - 1)
    return before === undefined ? last : Math.max(1, Math.min(last, Math.floor(before) + 1))
  }
  const scroller = scrolled ? openScroller(columns, doc, vertical) : null
  const canTurn = (step: 1 | -1) => (scroller ? scroller.room(step) > 0 : step > 0 ? at < lastPage() : at > 1)
  /** A page as the part of the whole that the library counts in. */
  const partOf = (number: number) => (number - 1) / Math.max(1, columns.pages - 3)
  function moveTo(anchor: Anchor) {
    let to = anchor
    if (typeof anchor !== 'number') {
      showNoteAround(anchor.startContainer)
      // with the room above it
      if (scrolled && text.characterAt(anchor.startContainer, anchor.startOffset) === 0) to = 0
    } else if (anchor === 1 && !scrolled) to = partOf(lastPage())
    asked = true
    void columns.scrollToAnchor(to)
    asked = false
    settle()
  }
  /** What the library was given last stays on the page in every new layout: let it be the page's first words. */
  function settle(): number {
    if (first !== undefined) return first
    const start = findFirst()
    asked = true
    if (!scrolled && !isUnsettled() && isShown(start))
      void columns.scrollToAnchor(text.rangeOf(start, start + 1))
    asked = false
    return (first = start)
  }
  moveTo(0)
  pane = {
    stretch,
    element: container,
    documents: [document],
    scroller,
    canTurn,
    turn(step) {
      if (!canTurn(step)) return false
      moveTo(partOf(at + step))
      return true
    },
    goTo: moveTo,
    settle,
    isSettled: () => !isUnsettled(),
    shows: (_, character) => isShown(character),
    shift:
      vertical || scrolled || rightToLeft !== (direction === 'rtl')
        ? null
        : (share) => {
            offset = share
            columns.containerPosition = (at + share) * columns.size * (rightToLeft ? -1 : 1)
          },
    restyle(next) {
      setting = next
      place()
      dress()
      fit()
    },
    close() {
      closed = true
      container.style.visibility = 'hidden'
      void fontsReady(doc)
        // the library still draws once after its last change
        .then(nextFrame)
        .then(() => {
          columns.destroy()
          // else it still looks at the text after the last scrolling
          columns.removeAttribute('flow')
          container.remove()
          loaded!.release()
        })
    },
  }
  return pane
}
