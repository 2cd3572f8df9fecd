import { openFrame, showIn } from '#app/platform/reader/document/book-frame.ts'
import type { LoadedChapter } from '#app/platform/reader/document/chapter-loader.ts'
import { showNoteAround } from '#app/platform/reader/document/hidden-notes.ts'
import { layOutChapter } from './chapter-layout.ts'
import { pageDocument, type Pane, type PaneNeeds } from './pane.ts'
import { openScroller } from './scroller.ts'
import { followSelection } from './selection-following.ts'
import { textStrip } from './text-strip.ts'

/** The position in scrolled text is reported after it hasn't moved for this time. */
const SCROLL_END_MS = 250

/** A chapter whose text flows over as many pages as it needs, or is scrolled. Pages count from 0. */
export async function openFlowingPane(needs: PaneNeeds, loading: Promise<LoadedChapter[]>): Promise<Pane> {
  const { container, section, direction, onMoved } = needs
  const { scrolled } = section
  const [frame, [loaded]] = await Promise.all([openFrame(container), loading])
  const doc = await showIn(frame, loaded!.content)
  const document = pageDocument(section.chapters[0]!, doc)
  const { text } = document
  const layout = await layOutChapter(document, frame, needs)
  const { vertical, rightToLeft, backwards } = layout

  const sideways = vertical === scrolled
  const size = () => (sideways ? layout.page().width : layout.page().height)
  const strip = textStrip(document, { sideways, backwards, size })
  const scroller = scrolled ? openScroller(doc, strip, { sideways, size }) : null

  // ---- the page that is shown
  let page = 0
  /** By how many pages the text is shifted while a finger or an animation moves it. */
  let offset = 0
  /** The page's first character, once it has been looked up. */
  let first: number | undefined
  /** The character with which `goTo` was called, until a page is turned. It can be below the start of the page. */
  let requested: number | undefined
  /** The character that is reported for the page: the requested one, or else the first. */
  let reported: number | undefined
  /** Where `relayout` has scrolled the text, to distinguish the browser's event from the user's scrolling. */
  let scrolledTo: number | undefined
  const start = () => (scrolled ? strip.start() : page * size())
  const isShown = (character: number) => {
    const middle = strip.extentAt(character)?.middle ?? -1
    return middle >= start() && middle < start() + size()
  }
  function findFirstCharacter(): number {
    const found = strip.firstBehind(start())
    // In a table, cells of the same row that come earlier in the text can be shown as well
    const table = text.rangeOf(found, found + 1).startContainer.parentElement?.closest('table')
    const from = table ? text.characterAt(table, 0) : found
    for (const { index } of text.text.slice(from, found).matchAll(/\S+/g))
      if (isShown(from + index)) return from + index
    return found
  }
  function pageStart(): number {
    if (reported !== undefined) return reported
    first ??= findFirstCharacter()
    const isBelowStart = requested !== undefined && requested > first && isShown(requested)
    return (reported = isBelowStart ? requested! : first)
  }

  const pageOf = ({ middle }: { middle: number }) => Math.floor(middle / size())
  let knownLastPage: number | undefined
  /** Returns the last page with content, because margins alone can fill more. */
  const lastPage = () => (knownLastPage ??= pageOf({ middle: strip.lastMiddle() }))
  function showPage(next: number) {
    page = next
    first = requested = reported = undefined
    strip.moveTo(start())
  }
  function goTo(character: number): void {
    if (character === Infinity) return scrolled ? strip.moveTo(strip.end()) : showPage(lastPage())
    showNoteAround(text.rangeOf(character, character + 1).startContainer)
    knownLastPage = first = reported = scrolledTo = undefined
    // The chapter's first character is shown with everything above it
    const extent = character ? strip.extentFrom(character) : { from: 0, middle: 0 }
    strip.bringIntoBox(character)
    // Nothing after it is visible: the place is after the last letter, or the whole view is hidden
    if (!extent && container.clientWidth) goTo(Infinity)
    else if (!extent) reported = character
    else if (scrolled) strip.moveTo(extent.from)
    else {
      showPage(pageOf(extent))
      requested = character
    }
  }
  /** Shows the page with the kept character after the layout has changed. What is reported stays the same. */
  function stayAt(kept: number) {
    const before = reported
    goTo(kept)
    first = kept
    reported = before
    scrolledTo = strip.start()
  }
  const canTurn = (step: 1 | -1) =>
    scroller ? scroller.remaining(step) > 0 : step > 0 ? page < lastPage() : page > 0

  // ---- what moves the text without a turn
  const onTextMoved = () => {
    first = reported = scrolledTo = undefined
    onMoved(pane)
  }
  /** While another screen covers the view, it has no position, and the browser forgets how far it was scrolled. */
  let isHidden = false
  let scrollTimer: ReturnType<typeof setTimeout>
  doc.addEventListener('scroll', () => {
    if (isHidden || !container.clientWidth) return
    clearTimeout(scrollTimer)
    if (scrolled) scrollTimer = setTimeout(() => strip.start() !== scrolledTo && onTextMoved(), SCROLL_END_MS)
    // Screen readers and the browser's own search scroll to their results, possibly to between two pages
    else if (!offset && Math.abs(strip.start() - start()) > 2) {
      showPage(Math.min(Math.round(strip.start() / size()), lastPage()))
      onTextMoved()
    }
  })
  if (!scrolled)
    followSelection(document, {
      show(character) {
        const extent = strip.extentFrom(character)
        if (!extent || pageOf(extent) === page) return
        showPage(pageOf(extent))
        onTextMoved()
      },
      turnTowards({ clientX }) {
        const x = frame.offsetLeft + clientX
        const side = x < 0 ? -1 : x >= container.clientWidth ? 1 : 0
        if (side && pane.turn(direction === 'rtl' ? (-side as 1 | -1) : side)) onTextMoved()
      },
    })
  // The text gets longer when a video or font loads late
  const sizeObserver = new ResizeObserver(() => {
    knownLastPage = undefined
    isHidden = !container.clientWidth
    const kept = first ?? reported
    if (kept !== undefined && !scrolled && !offset && !isHidden && !isShown(kept)) stayAt(kept)
  })
  sizeObserver.observe(doc.body)

  const pane: Pane = {
    section,
    element: container,
    documents: [document],
    scroller,
    canTurn,
    turn(step) {
      if (!canTurn(step)) return false
      showPage(page + step)
      return true
    },
    goTo,
    documentAtPlace: () => document,
    pageStart,
    isShown: (_, character) => isShown(character),
    shift:
      vertical || scrolled || rightToLeft !== (direction === 'rtl')
        ? null
        : (share) => {
            offset = share
            strip.moveTo((page + share) * size())
          },
    relayout(layoutSettings, { keepsPlace }) {
      const place = pageStart()
      const staysAtPlace = keepsPlace && !scrolled && isShown(place)
      layout.update(layoutSettings)
      if (staysAtPlace) goTo(place)
      else stayAt(first ?? place)
    },
    close() {
      clearTimeout(scrollTimer)
      sizeObserver.disconnect()
      container.remove()
      loaded!.release()
    },
  }
  return pane
}
