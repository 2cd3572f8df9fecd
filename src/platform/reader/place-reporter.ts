import type { Locator } from '#app/lib/publication/locator.ts'
import type { OpenPublication } from '#host/publications/manifest.ts'
import type { PageDocument, Pane } from './layout/pane.ts'
import { chapterOf, charactersOf, locatorAt } from './locating.ts'
import type { ReaderEvents } from './reader-events.ts'

type Options = {
  root: HTMLElement
  book: OpenPublication
  events: ReaderEvents
  current: () => Pane | undefined
  /** Whether the pane shows the last page of the book. */
  isAtEnd: (pane: Pane) => boolean
  /** The position at which the app opens the book. */
  first: Locator | null
  /** Called before the event of each report, also if the page is still the same. */
  onReport: () => void
  /** Called when another page is reported, with its first character. */
  onNewPage: (pane: Pane, page: PageDocument, character: number) => void
}

/** A position that changed without a turn is reported after the text hasn't moved for this time. */
const MOVE_REPORT_DELAY_MS = 150

/** Reports to the app which position is shown, once for each page. */
export function placeReporter({ root, book, events, current, isAtEnd, first, onReport, onNewPage }: Options) {
  /** The position that the app requested last. */
  let requested = first
  /** The requested position that a report has shown. */
  let arrivedAt: Locator | null = null
  /** The target of the link that was followed last, until the next page is reported. */
  let linked: Locator | null = null
  let reported: { pane: Pane; chapter: number; character: number } | undefined
  let moveTimer: ReturnType<typeof setTimeout>
  let closed = false

  function isShown(locator: Locator | null): boolean {
    const pane = current()
    const page = locator && pane?.documents.find(({ chapter }) => chapter === chapterOf(book, locator))
    return page ? pane!.isShown(page, charactersOf(locator, page.doc, page.text)[0]) : false
  }
  /**
   * Returns whether a bookmark belongs to the page: it is on it, or at the place that was reported for it, which larger
   * type can move to the next page.
   */
  function isBookmarkOfPage(locator: Locator): boolean {
    if (isShown(locator)) return true
    const page = reported?.pane === current() ? reported?.pane.documentAtPlace() : undefined
    if (!page || chapterOf(book, locator) !== reported!.chapter) return false
    return charactersOf(locator, page.doc, page.text)[0] === reported!.character
  }
  /** Returns the id of the first sentence on the page, in a chapter with narration. */
  function spokenFragments(pane: Pane, page: PageDocument, from: number): string[] {
    if (!book.manifest.readingOrder[page.chapter]!.properties?.mediaOverlay) return []
    const next = page.named.find(({ start }) => start >= from)
    const sentence =
      next && pane.isShown(page, next.start) ? next : page.named.findLast(({ start }) => start <= from)
    return sentence ? [sentence.id] : []
  }
  function report() {
    const pane = current()
    // A hidden view has no position
    if (!pane || closed || !root.clientWidth) return
    const page = pane.documentAtPlace()
    if (!page) {
      reported = undefined
      onReport()
      events.locatorChange({
        ...locatorAt(book, pane.section.chapters[0]!, undefined, 0),
        propLocatorOnPage: false,
        byLink: false,
        isLastPage: false,
      })
      return
    }
    const { chapter } = page
    const character = pane.pageStart()
    const isKnown =
      reported?.pane === pane && reported.chapter === chapter && reported.character === character
    reported = { pane, chapter, character }
    onReport()
    if (isKnown) return
    onNewPage(pane, page, character)
    const fragments = spokenFragments(pane, page, character)
    const isRequested = isShown(requested)
    if (isRequested) arrivedAt = requested
    // The reader has left it, and may turn back to it
    else if (requested === arrivedAt) requested = null
    const byLink = isShown(linked)
    linked = null
    events.locatorChange({
      ...locatorAt(book, chapter, page.text, character, { fragments }),
      propLocatorOnPage: isRequested,
      byLink,
      isLastPage: isAtEnd(pane),
    })
  }
  /** Reports the position after the next frame, which must not wait for that. */
  const reportSoon = () => requestAnimationFrame(() => setTimeout(report))

  return {
    isShown,
    isBookmarkOfPage,
    /** Remembers a position that the app requests, to tell the app when it is on the reported page. */
    request(locator: Locator) {
      requested = locator
      // It is on the page already, so no report follows
      if (isShown(locator)) arrivedAt = locator
    },
    /** Remembers the target of a link that is followed, to tell the app why it is shown. */
    noteLink(locator: Locator) {
      linked = locator
    },
    /** Returns the first character of the page that was reported last. */
    reportedCharacter: () => reported?.character,
    /** Reports the position at once, unless one has been reported. */
    reportFirst() {
      if (!reported) report()
    },
    reportSoon,
    /** Reports the position even if the app knows it. */
    reportAgain() {
      reported = undefined
      reportSoon()
    },
    /** Reports the position once a text that moves without a turn has come to rest. */
    reportMoved(pane: Pane) {
      if (pane !== current()) return
      clearTimeout(moveTimer)
      moveTimer = setTimeout(() => pane === current() && report(), MOVE_REPORT_DELAY_MS)
    },
    close() {
      closed = true
      clearTimeout(moveTimer)
    },
  }
}
