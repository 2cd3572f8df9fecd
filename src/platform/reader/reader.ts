import type { Locator } from '#app/lib/publication/locator.ts'
import { FRAME_KNOWN_MS } from '#app/platform/system.ts'
import type { OpenPublication } from '#host/publications/manifest.ts'
import { bookmarkRibbon } from './bookmark-ribbon.ts'
import { bookFiles } from './document/book-files.ts'
import { chapterLoader } from './document/chapter-loader.ts'
import { beginsWithCover } from './document/front-cover.ts'
import { typefaceOf } from './document/typefaces.ts'
import type { IdleKeys } from './input/idle-keys.ts'
import { orientationHint } from './input/orientation-hint.ts'
import { pageButton } from './input/page-buttons.ts'
import { listenToChapter } from './input/page-events.ts'
import { pageGestures, type Step } from './input/page-gestures.ts'
import { pageTurner } from './input/page-turner.ts'
import { zoneOf } from './input/taps.ts'
import { createNeighbours } from './layout/neighbours.ts'
import { openPane } from './layout/open-pane.ts'
import type { PageDocument, Pane } from './layout/pane.ts'
import { createPanes } from './layout/panes.ts'
import {
  differOnlyInMargins,
  isLandscape,
  layoutSettingsFor,
  marginsFor,
  type ReaderSettings,
} from './layout/reader-settings.ts'
import { fadeLines } from './layout/scroller.ts'
import { type Section, sectionPlan } from './layout/sections.ts'
import { chapterOf, charactersOf, fitToBook, locatorAt } from './locating.ts'
import { drawMarks, type Marks } from './marks.ts'
import { pageActions } from './page-actions.ts'
import { placeReporter } from './place-reporter.ts'
import type { ReaderEvents } from './reader-events.ts'
import { beginKeysAt, selectSentencesByKey } from './sentence-keys.ts'

/** The initial state of the reader. */
export type ReaderState = {
  settings: ReaderSettings
  marks: Marks
  /** Whether the bars cover the page's edges. */
  menusUp: boolean
  locator: Locator | null
}
export type Reader = Awaited<ReturnType<typeof openReader>>

/** Lays out an opened book in `root`, and notifies the app of events on its pages. */
export async function openReader(
  root: HTMLElement,
  book: OpenPublication,
  first: ReaderState,
  events: ReaderEvents,
  keys: IdleKeys,
) {
  const files = bookFiles(book)
  const loader = chapterLoader(book, files)
  const { readingOrder, metadata } = book.manifest
  let { settings, marks, menusUp } = first
  const firstPlace = first.locator && fitToBook(book, first.locator)
  let typeface = await typefaceOf(settings.fontFamily, settings.customFonts)

  // The user's page order is for comics. A novel in the same library goes on as its text runs
  const isComic = book.positions.filter((count) => count === 1).length > book.positions.length / 2
  const direction =
    settings.readingProgression === 'auto' || !isComic
      ? metadata.readingProgression
      : settings.readingProgression
  const stage = document.createElement('div')
  stage.style.cssText = 'position:absolute;inset:0;overflow:hidden'
  const viewSize = () => ({ width: root.clientWidth, height: root.clientHeight })
  const coverFirst = await beginsWithCover(book.manifest, loader)
  const sections = sectionPlan(readingOrder, {
    presentation: metadata.presentation,
    direction,
    landscape: isLandscape(viewSize()),
    coverFirst,
  })
  let current: Pane | undefined
  let closed = false

  // ---- panes
  const reportSelection = new WeakMap<PageDocument, () => void>()
  /** Reports where the selected text is now, or that it isn't visible, unless the page is still moving. */
  function reportSelections() {
    if (turner.offset()) return
    for (const pane of panes.all()) for (const page of pane.documents) reportSelection.get(page)?.()
  }
  const layoutSettings = () => layoutSettingsFor(settings, typeface, viewSize())
  const margins = (section: Section) => marginsFor(settings, section, menusUp)
  const bytesOf = ({ chapters }: Section) =>
    chapters.reduce((sum, chapter) => sum + files.size(readingOrder[chapter]!.href), 0)
  const panes = createPanes({
    stage,
    bytesOf,
    open: (section, container) =>
      openPane({
        book,
        loader,
        container,
        section,
        layoutSettings: layoutSettings(),
        direction,
        onMoved: (pane) => reporter.reportMoved(pane),
      }),
    layoutSettings,
    margins,
    textColor: () => settings.colorTheme.foreground,
    onOpened(pane) {
      for (const page of pane.documents) {
        reportSelection.set(page, listenToChapter(page, pageListener))
        gestures.listen(page.doc)
        selectSentencesByKey(page, { language: metadata.language, pageStart: pane.pageStart })
        drawMarks(book, page, marks)
      }
    },
  })
  function makeCurrent(pane: Pane) {
    current = pane
    pane.element.style.visibility = 'visible'
    pane.element.inert = false
    fadeLines(stage, pane.scroller, margins(pane.section))
  }
  const neighbours = createNeighbours({
    panes,
    sections: sections.all,
    current: () => current,
    bytesOf,
    isBetweenPages: () => turner.offset() !== 0,
  })

  // ---- turning pages
  const turner = pageTurner({
    direction,
    current: () => current,
    neighbour: neighbours.find,
    openNeighbour: (step) => neighbours.startToOpen(step),
    async enterNeighbour(step) {
      const pane = await neighbours.open(step)
      if (!pane) return false
      makeCurrent(pane)
      reporter.reportSoon()
      return true
    },
    onRest() {
      reportSelections()
      neighbours.closeOthers()
      neighbours.openBothSoon()
    },
  })
  async function turn(step: Step) {
    // If another position is still opening, the user means the page after that
    await visit
    // The app must first know where the book opened, to distinguish a turn from the opening
    reporter.reportFirst()
    if (await turner.turn(step)) reporter.reportSoon()
    else if (step > 0) events.endOfBook()
  }

  // ---- reporting the position
  const reporter = placeReporter({
    root,
    book,
    events,
    current: () => current,
    isAtEnd: (pane) => !pane.canTurn(1) && !neighbours.exists(1),
    first: firstPlace,
    onReport() {
      updateRibbon()
      reportSelections()
    },
    onNewPage(pane, page, character) {
      const { orientation } = readingOrder[page.chapter]!.properties ?? {}
      hint.show(orientation ?? metadata.presentation.orientation)
      beginKeysAt(page, character, {
        language: metadata.language,
        isShown: (one) => pane.scroller !== null || pane.isShown(page, one),
      })
    },
  })

  // ---- going to a place
  let visits = 0
  let visit: Promise<void> | undefined
  /** `find` returns the character to show, once the chapter is open. */
  const goTo = (section: Section, chapter: number, find: (page: PageDocument) => number) =>
    (visit = openAt(section, chapter, find))
  async function openAt(section: Section, chapter: number, find: (page: PageDocument) => number) {
    const id = ++visits
    const pane = await panes.open(section)
    if (id !== visits || closed) return
    turner.stop()
    const page = pane.documents.find((one) => one.chapter === chapter)
    if (page) pane.goTo(find(page), page)
    makeCurrent(pane)
    neighbours.closeOthers()
    reporter.reportSoon()
    neighbours.openBothSoon()
  }
  async function goToLocator(locator: Locator) {
    const chapter = chapterOf(book, locator) ?? sections.firstChapter
    const section = sections.with(chapter)
    if (section) await goTo(section, chapter, (page) => charactersOf(locator, page.doc, page.text)[0])
  }

  // ---- taps, links and selections
  function turnAtEdge(x: number): boolean {
    const zone = zoneOf(x, root.clientWidth)
    if (zone === 'middle' || current?.section.scrolled) return false
    void turn((zone === 'right') === (direction === 'ltr') ? 1 : -1)
    return true
  }
  /** Returns false if no text was selected. */
  function clearSelection(): boolean {
    const selections = current?.documents.map(({ doc }) => doc.getSelection())
    const selected = selections?.find((selection) => selection?.isCollapsed === false)
    selected?.removeAllRanges()
    return selected !== undefined
  }
  /** Handles a click beside the text. A double click has no meaning there, so there is no need to wait for one. */
  function onMarginClick({ target, clientX }: MouseEvent) {
    if ((target as Element).closest('button')) return
    if (!clearSelection() && !turnAtEdge(clientX - root.getBoundingClientRect().left)) events.middleTouch()
  }
  /** Lets keys and screen readers continue from the visible page. */
  const focusPage = () =>
    void setTimeout(() => current?.documentAtPlace()?.doc.defaultView?.focus(), FRAME_KNOWN_MS)
  const pageListener = pageActions({
    root,
    book,
    files,
    loader,
    events,
    turnAtEdge,
    async follow(locator) {
      reporter.noteLink(locator)
      await goToLocator(locator)
      focusPage()
    },
  })
  const gestures = pageGestures({
    direction,
    scroller: () => current?.scroller ?? null,
    scrollBy: (length) => turner.scrollBy(length),
    scrollSmoothlyBy: (length) => turner.scrollSmoothlyBy(length),
    isBetweenPages: () => turner.offset() !== 0,
    width: () => root.clientWidth,
    turn: (step) => void turn(step),
    key: (step) => events.pageKey(step),
    drag: (pages) => turner.drag(pages),
    release: (step) => (step ? void turn(step) : turner.animateToPage()),
  })

  // ---- marks
  const ribbon = bookmarkRibbon(() => events.bookmarksActivate())
  function updateRibbon() {
    ribbon.style.top = `${settings.topMargin}px`
    const shown = marks.bookmarks.filter(reporter.isBookmarkOfPage)
    // The bars would cover most of it
    ribbon.hidden = menusUp || !shown.length
    events.bookmarksShown(shown)
  }

  // ---- layout
  const applyBackground = () => {
    root.style.background = settings.colorTheme.background
  }
  function relayout({ keepsPlace = false } = {}) {
    // A hidden view has no size: the observer below reacts when it is visible again
    if (!current || !root.clientWidth) return
    turner.stop()
    panes.relayout(current, { keepsPlace })
    fadeLines(stage, current.scroller, margins(current.section))
    updateRibbon()
    neighbours.openBothSoon()
  }
  let knownSize = viewSize()
  const sizeObserver = new ResizeObserver(() => {
    const size = viewSize()
    if (size.width === knownSize.width && size.height === knownSize.height) return
    knownSize = size
    if (!size.width || !size.height) return
    if (sections.rotate(isLandscape(size))) {
      const chapter = current?.documentAtPlace()?.chapter ?? sections.firstChapter
      const character = reporter.reportedCharacter() ?? 0
      void goTo(sections.with(chapter)!, chapter, () => character)
    } else {
      relayout()
      reporter.reportSoon()
    }
  })

  const turnAndFocus = (step: Step) => void turn(step).then(focusPage)
  applyBackground()
  root.append(
    pageButton('Previous page', -1, turnAndFocus),
    stage,
    pageButton('Next page', 1, turnAndFocus),
    ribbon,
  )
  const hint = orientationHint(root)
  gestures.listen(root)
  keys.answerWith(gestures.answerKey)
  root.addEventListener('click', onMarginClick)
  sizeObserver.observe(root)
  if (firstPlace) await goToLocator(firstPlace)
  else await goTo(sections.with(sections.firstChapter)!, sections.firstChapter, () => 0)

  return {
    /** Goes to the position, unless it is on the page. */
    async show(locator: Locator) {
      const place = fitToBook(book, locator)
      reporter.request(place)
      // Of two fixed pages side by side, the position is on one
      const isAtPlace = current?.documentAtPlace()?.chapter === chapterOf(book, place)
      if (!isAtPlace || !reporter.isShown(place)) await goToLocator(place)
    },
    /** Reads a chapter's file again. If the chapter is visible, the same words stay on the page. */
    async reload(href: string, newFiles: readonly string[]) {
      files.add(newFiles)
      const chapter = readingOrder.findIndex((link) => link.href === href)
      const section = sections.with(chapter)
      // Published since the book was opened
      if (!section) return
      const page = current?.documentAtPlace()
      const character = page?.chapter === chapter ? current!.pageStart() : 0
      const text = page && { highlight: page.text.text.slice(character, character + 60) }
      const place = locatorAt(book, chapter, page?.text, character, { text })
      const old = await panes.detach(section)
      if (!old) return
      if (old === current) await goToLocator(place)
      else turner.stop()
      old.close()
      neighbours.openBothSoon()
    },
    /** Reports the position again, for a view that takes over a reader that was opened in advance. */
    reportAgain: () => reporter.reportAgain(),
    turn,
    clearSelection,
    async setSettings(next: ReaderSettings) {
      if (next === settings) return
      // A bar that appears shortens the pages. Then a book that was just opened stays where it was left
      const keepsPlace = differOnlyInMargins(next, settings)
      settings = next
      typeface = await typefaceOf(next.fontFamily, next.customFonts)
      if (closed || settings !== next) return
      applyBackground()
      relayout({ keepsPlace })
    },
    setMenusUp(next: boolean) {
      if (next === menusUp) return
      menusUp = next
      panes.updateMargins()
      updateRibbon()
    },
    setMarks(next: Marks) {
      if (next === marks) return
      marks = next
      for (const pane of panes.all()) for (const page of pane.documents) drawMarks(book, page, marks)
      updateRibbon()
    },
    close() {
      closed = true
      sizeObserver.disconnect()
      neighbours.close()
      reporter.close()
      turner.stop()
      panes.closeAll()
      loader.close()
    },
  }
}
