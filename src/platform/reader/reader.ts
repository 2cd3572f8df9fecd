import type { Locator } from '#app/lib/publication/locator.ts'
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
import { openPane } from './layout/open-pane.ts'
import type { PageDocument, Pane } from './layout/pane.ts'
import { createPanes } from './layout/panes.ts'
import { isLandscape, layoutSettingsFor, marginsFor, type ReaderSettings } from './layout/reader-settings.ts'
import { fadeLines } from './layout/scroller.ts'
import { nextSection, type Section, sectionsOf } from './layout/sections.ts'
import { chapterOf, charactersOf, fitToBook, locatorAt } from './locating.ts'
import { drawMarks, type Marks } from './marks.ts'
import { pageActions } from './page-actions.ts'
import type { ReaderEvents } from './reader-events.ts'

/** The initial state of the reader. */
export type ReaderState = {
  settings: ReaderSettings
  marks: Marks
  /** Whether the bars cover the page's edges. */
  menusUp: boolean
  locator: Locator | null
}
export type Reader = Awaited<ReturnType<typeof openReader>>

/** In bytes. Larger neighbours of the current section are opened only when the user turns to them. */
const LARGEST_OPENED_AHEAD = 500_000
const OPEN_AHEAD_DELAY_MS = 80
/** A position that changed without a turn is reported after the text hasn't moved for this time. */
const MOVE_REPORT_DELAY_MS = 150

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
  /** The position that the app requested last. */
  let requested = first.locator && fitToBook(book, first.locator)
  let typeface = await typefaceOf(settings.fontFamily, settings.customFonts)

  const direction =
    settings.readingProgression === 'auto' ? metadata.readingProgression : settings.readingProgression
  const stage = document.createElement('div')
  stage.style.cssText = 'position:absolute;inset:0;overflow:hidden'
  const viewSize = () => ({ width: root.clientWidth, height: root.clientHeight })
  const coverFirst = await beginsWithCover(book.manifest, loader)
  let landscape = isLandscape(viewSize())
  const planSections = () =>
    sectionsOf(readingOrder, { presentation: metadata.presentation, direction, landscape, coverFirst })
  let sections = planSections()
  let current: Pane | undefined
  let closed = false

  // ---- panes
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
        onMoved: reportMoved,
      }),
    layoutSettings,
    margins,
    textColor: () => settings.colorTheme.foreground,
    onOpened(pane) {
      for (const page of pane.documents) {
        listenToChapter(page, pageListener)
        gestures.listen(page.doc)
        drawMarks(book, page, marks)
      }
    },
  })
  function neighbourOf(step: Step): Section | undefined {
    const index = current ? sections.indexOf(current.section) : -1
    return sections[nextSection(sections, index, step) ?? -1]
  }
  const goToEdge = (pane: Pane, step: Step) => pane.goTo(step > 0 ? 0 : Infinity)
  function makeCurrent(pane: Pane) {
    current = pane
    pane.element.style.visibility = 'visible'
    pane.element.inert = false
    fadeLines(stage, pane.scroller, margins(pane.section))
  }
  const closeDistantPanes = () => current && panes.closeOthers(current, [neighbourOf(1), neighbourOf(-1)])
  async function openAhead(section: Section, step: Step) {
    const from = current
    const pane = await panes.open(section)
    if (current === from && !turner.offset()) goToEdge(pane, step)
  }
  let openAheadTimer: ReturnType<typeof setTimeout>
  function openNeighboursSoon() {
    clearTimeout(openAheadTimer)
    openAheadTimer = setTimeout(async () => {
      const from = current
      for (const step of [1, -1] as const) {
        const section = neighbourOf(step)
        if (!section || closed || current !== from) continue
        if (bytesOf(section) > LARGEST_OPENED_AHEAD && !section.fixed) continue
        await openAhead(section, step)
      }
    }, OPEN_AHEAD_DELAY_MS)
  }

  // ---- turning pages
  const turner = pageTurner({
    direction,
    current: () => current,
    neighbour: (step) => panes.find(neighbourOf(step)),
    openNeighbour(step) {
      const section = neighbourOf(step)
      if (section) void openAhead(section, step)
      return section !== undefined
    },
    async enterNeighbour(step) {
      const section = neighbourOf(step)
      if (!section) return false
      const pane = await panes.open(section)
      goToEdge(pane, step)
      makeCurrent(pane)
      reportSoon()
      return true
    },
    onRest() {
      closeDistantPanes()
      openNeighboursSoon()
    },
  })
  async function turn(step: Step) {
    // If another position is still opening, the user means the page after that
    await visit
    // The app must first know where the book opened, to distinguish a turn from the opening
    if (!reported) report()
    if (await turner.turn(step)) reportSoon()
    else if (step > 0) events.endOfBook()
  }

  // ---- the place that is shown
  let reported: { pane: Pane; chapter: number; character: number } | undefined
  function isShown(locator: Locator | null): boolean {
    const page = locator && current?.documents.find(({ chapter }) => chapter === chapterOf(book, locator))
    return page ? current!.isShown(page, charactersOf(locator, page.doc, page.text)[0]) : false
  }
  /** Returns the id of the first sentence on the page, in a chapter with narration. */
  function spokenFragments(page: PageDocument, from: number): string[] {
    if (!readingOrder[page.chapter]!.properties?.mediaOverlay) return []
    const next = page.named.find(({ start }) => start >= from)
    const sentence =
      next && current?.isShown(page, next.start) ? next : page.named.findLast(({ start }) => start <= from)
    return sentence ? [sentence.id] : []
  }
  function report() {
    const page = current?.documents[0]
    // A hidden view has no position
    if (!current || closed || !root.clientWidth) return
    updateRibbon()
    if (!page) {
      reported = undefined
      events.locatorChange({
        ...locatorAt(book, current.section.chapters[0]!, undefined, 0),
        propLocatorOnPage: false,
      })
      return
    }
    const { chapter } = page
    const character = current.pageStart()
    if (reported?.pane === current && reported.chapter === chapter && reported.character === character) return
    reported = { pane: current, chapter, character }
    hint.show(readingOrder[chapter]!.properties?.orientation ?? metadata.presentation.orientation)
    const fragments = spokenFragments(page, character)
    events.locatorChange({
      ...locatorAt(book, chapter, page.text, character, { fragments }),
      propLocatorOnPage: isShown(requested),
    })
  }
  /** Reports the position after the next frame, which must not wait for that. */
  const reportSoon = () => requestAnimationFrame(() => setTimeout(report))
  let moveTimer: ReturnType<typeof setTimeout>
  function reportMoved(pane: Pane) {
    if (pane !== current) return
    clearTimeout(moveTimer)
    moveTimer = setTimeout(() => pane === current && report(), MOVE_REPORT_DELAY_MS)
  }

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
    if (page) pane.goTo(find(page))
    makeCurrent(pane)
    closeDistantPanes()
    reportSoon()
    openNeighboursSoon()
  }
  const sectionWith = (chapter: number) => sections.find(({ chapters }) => chapters.includes(chapter))
  const firstChapter = () =>
    Math.max(
      0,
      readingOrder.findIndex(({ properties }) => properties?.linear !== false),
    )
  async function goToLocator(locator: Locator) {
    const chapter = chapterOf(book, locator) ?? firstChapter()
    const section = sectionWith(chapter)
    if (section) await goTo(section, chapter, (page) => charactersOf(locator, page.doc, page.text)[0])
  }

  // ---- taps, links and selections
  function turnAtEdge(x: number): boolean {
    const zone = zoneOf(x, root.clientWidth)
    if (zone === 'middle' || current?.section.scrolled) return false
    void turn((zone === 'right') === (direction === 'ltr') ? 1 : -1)
    return true
  }
  /** Handles a click beside the text. A double click has no meaning there, so there is no need to wait for one. */
  function onMarginClick({ target, clientX }: MouseEvent) {
    if ((target as Element).closest('button')) return
    if (!turnAtEdge(clientX - root.getBoundingClientRect().left)) events.middleTouch()
  }
  /** Lets keys and screen readers continue from the visible page. */
  const focusPage = () => current?.documents[0]?.doc.defaultView?.focus()
  const pageListener = pageActions({
    root,
    book,
    files,
    loader,
    events,
    turnAtEdge,
    async follow(locator) {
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
    const shown = marks.bookmarks.filter(isShown)
    // The bars would cover most of it
    ribbon.hidden = menusUp || !shown.length
    events.bookmarksShown(shown)
  }

  // ---- layout
  const applyBackground = () => {
    root.style.background = settings.colorTheme.background
  }
  function relayout() {
    // A hidden view has no size: the observer below reacts when it is visible again
    if (!current || !root.clientWidth) return
    turner.stop()
    panes.relayout(current)
    fadeLines(stage, current.scroller, margins(current.section))
    updateRibbon()
    openNeighboursSoon()
  }
  let knownSize = viewSize()
  const sizeObserver = new ResizeObserver(() => {
    const size = viewSize()
    if (size.width === knownSize.width && size.height === knownSize.height) return
    knownSize = size
    if (!size.width || !size.height) return
    if (isLandscape(size) !== landscape && sections.some(({ fixed }) => fixed)) {
      landscape = isLandscape(size)
      const chapter = current?.documents[0]?.chapter ?? firstChapter()
      const character = reported?.character ?? 0
      sections = planSections()
      void goTo(sectionWith(chapter)!, chapter, () => character)
    } else {
      relayout()
      reportSoon()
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
  keys.answerWith((event) => gestures.answerIdleKey(event))
  root.addEventListener('click', onMarginClick)
  sizeObserver.observe(root)
  if (requested) await goToLocator(requested)
  else await goTo(sectionWith(firstChapter())!, firstChapter(), () => 0)

  return {
    /** Goes to the position, unless it is on the page. */
    async show(locator: Locator) {
      requested = fitToBook(book, locator)
      if (!isShown(requested)) await goToLocator(requested)
    },
    /** Reads a chapter's file again. If the chapter is visible, the same words stay on the page. */
    async reload(href: string, newFiles: readonly string[]) {
      files.add(newFiles)
      const chapter = readingOrder.findIndex((link) => link.href === href)
      const section = sectionWith(chapter)
      // Published since the book was opened
      if (!section) return
      const page = current?.documents[0]
      const character = page?.chapter === chapter ? current!.pageStart() : 0
      const text = page && { highlight: page.text.text.slice(character, character + 60) }
      const place = locatorAt(book, chapter, page?.text, character, { text })
      const old = await panes.detach(section)
      if (!old) return
      if (old === current) await goToLocator(place)
      else turner.stop()
      old.close()
      openNeighboursSoon()
    },
    /** Reports the position again, for a view that takes over a reader that was opened in advance. */
    reportAgain() {
      reported = undefined
      reportSoon()
    },
    turn,
    /** Returns the documents that are visible now. */
    documents: () => current?.documents ?? [],
    async setSettings(next: ReaderSettings) {
      if (next === settings) return
      settings = next
      typeface = await typefaceOf(next.fontFamily, next.customFonts)
      if (closed || settings !== next) return
      applyBackground()
      relayout()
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
      clearTimeout(openAheadTimer)
      clearTimeout(moveTimer)
      turner.stop()
      panes.closeAll()
      loader.close()
    },
  }
}
