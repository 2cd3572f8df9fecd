import { openFrame, showIn } from '#app/platform/reader/document/book-frame.ts'
import type { LoadedChapter } from '#app/platform/reader/document/chapter-loader.ts'
import { showNoteAround } from '#app/platform/reader/document/hidden-notes.ts'
import { followReader } from './page-following.ts'
import { pageDocument, type Pane, type PaneNeeds } from './pane.ts'
import { openScroller } from './scroller.ts'
import { setText } from './text-setting.ts'
import { textStrip } from './text-strip.ts'

/** A chapter whose text flows over as many pages as it needs. They count from 0. */
export async function openFlowingPane(needs: PaneNeeds, loading: Promise<LoadedChapter[]>): Promise<Pane> {
  const { container, stretch, direction, onMoved } = needs
  const { scrolled } = stretch
  const [frame, [loaded]] = await Promise.all([openFrame(container), loading])
  const doc = await showIn(frame, loaded!.content)
  const document = pageDocument(stretch.chapters[0]!, doc)
  const { text } = document
  const set = await setText(document, frame, needs)
  const { vertical, rightToLeft, backwards } = set

  // ---- the page that is shown
  const sideways = vertical === scrolled
  const size = () => (sideways ? set.page().width : set.page().height)
  const strip = textStrip(document, { sideways, backwards, size })
  const scroller = scrolled ? openScroller(doc, strip, { sideways, size }) : null
  let at = 0
  /** The character that it begins with, once somebody has asked. It stays on the page however the text is laid out. */
  let first: number | undefined
  /** Where somebody was sent to. It may stand below the page's beginning, and counts until a page is turned. */
  let target: number | undefined
  /** Where scrolled text was put for that: the browser tells of it as if somebody had scrolled. */
  let put: number | undefined
  /** By how many pages the text stands beside its place, while a finger or a turn moves it. */
  let offset = 0
  const start = () => (scrolled ? strip.start() : at * size())
  const isShown = (character: number) => {
    const middle = strip.extentAt(character)?.middle ?? -1
    return middle >= start() && middle < start() + size()
  }
  function findFirst(): number {
    const found = strip.firstBehind(start())
    // cells of a row go on beside each other
    const table = text.rangeOf(found, found + 1).startContainer.parentElement?.closest('table')
    const from = table ? text.characterAt(table, 0) : found
    for (const { index } of text.text.slice(from, found).matchAll(/\S+/g))
      if (isShown(from + index)) return from + index
    return found
  }
  const settle = () => {
    if (first !== undefined) return first
    first = findFirst()
    if (target !== undefined && target > first && isShown(target)) first = target
    return first
  }

  const pageOf = ({ middle }: { middle: number }) => Math.floor(middle / size())
  let last: number | undefined
  /** Of those that hold anything: margins alone can fill more. */
  const lastPage = () => (last ??= pageOf({ middle: strip.lastMiddle() }))
  function showPage(next: number) {
    at = next
    first = target = undefined
    strip.moveTo(start())
  }
  function goTo(character: number): void {
    if (character === Infinity) return scrolled ? strip.moveTo(strip.end()) : showPage(lastPage())
    showNoteAround(text.rangeOf(character, character + 1).startContainer)
    last = undefined
    first = undefined
    put = undefined
    // the first one with all that stands above it
    const extent = character ? strip.extentFrom(character) : { from: 0, middle: 0 }
    strip.bringIntoBox(character)
    // nothing can be seen from there on: the place lies behind the last letter, unless the whole view is covered
    if (!extent && container.clientWidth) goTo(Infinity)
    else if (!extent) first = character
    else if (scrolled) strip.moveTo(extent.from)
    else {
      showPage(pageOf(extent))
      target = character
    }
  }
  /** After anything was laid out anew. */
  function stayAt(character: number) {
    goTo(character)
    first = character
    put = strip.start()
  }
  const canTurn = (step: 1 | -1) => (scroller ? scroller.room(step) > 0 : step > 0 ? at < lastPage() : at > 0)

  // ---- what moves it without a turn
  const moved = () => {
    first = undefined
    put = undefined
    onMoved(pane)
  }
  /** While another screen covers the view, nothing in it stands anywhere, and the browser forgets how far it was moved. */
  let isCovered = false
  let waiting: ReturnType<typeof setTimeout>
  doc.addEventListener('scroll', () => {
    if (isCovered || !container.clientWidth) return
    clearTimeout(waiting)
    if (scrolled) waiting = setTimeout(() => strip.start() !== put && moved(), 250)
    // reading aids and the browser's own search bring what they found into view, wherever that lies between two pages
    else if (!offset && Math.abs(strip.start() - start()) > 2) {
      showPage(Math.min(Math.round(strip.start() / size()), lastPage()))
      moved()
    }
  })
  if (!scrolled)
    followReader(document, (character, pagesAtMost = Infinity) => {
      const extent = strip.extentFrom(character)
      const pagesTo = extent ? pageOf(extent) - at : 0
      if (!pagesTo) return
      showPage(at + Math.sign(pagesTo) * Math.min(pagesAtMost, Math.abs(pagesTo)))
      moved()
    })
  // a film, a font that comes late
  const grown = new ResizeObserver(() => {
    last = undefined
    isCovered = !container.clientWidth
    if (first !== undefined && !scrolled && !offset && !isCovered && !isShown(first)) stayAt(first)
  })
  grown.observe(doc.body)

  const pane: Pane = {
    stretch,
    element: container,
    documents: [document],
    scroller,
    canTurn,
    turn(step) {
      if (!canTurn(step)) return false
      showPage(at + step)
      return true
    },
    goTo,
    settle,
    shows: (_, character) => isShown(character),
    shift:
      vertical || scrolled || rightToLeft !== (direction === 'rtl')
        ? null
        : (share) => {
            offset = share
            strip.moveTo((at + share) * size())
          },
    restyle(next) {
      const character = settle()
      set.change(next)
      stayAt(character)
    },
    close() {
      clearTimeout(waiting)
      grown.disconnect()
      container.remove()
      loaded!.release()
    },
  }
  return pane
}
