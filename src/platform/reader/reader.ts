import type { OpenPublication } from '#host/publications/manifest.ts'
import { followLink } from '#app/lib/publication/hrefs.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { bookFiles } from './document/book-files.ts'
import { bookmarkRibbon } from './bookmark-ribbon.ts'
import { chapterLoader } from './document/chapter-loader.ts'
import { linkOf } from './document/sanitize.ts'
import { beginsWithCover } from './document/front-cover.ts'
import { linkedFile } from './linked-file.ts'
import { chapterOf, charactersOf, elementIn, locatorAt } from './locating.ts'
import { drawMarks, type Marks } from './marks.ts'
import { isNoteLink, noteContent, type Note } from './notes.ts'
import { listenToChapter, type Box, type PageListener, type Press } from './input/page-events.ts'
import { pageButton } from './input/page-buttons.ts'
import { pageGestures, type Step } from './input/page-gestures.ts'
import { linesOf, markStyles, pageStyles, paper, type Look } from './layout/page-styles.ts'
import { pageTurner } from './input/page-turner.ts'
import { openPane } from './layout/open-pane.ts'
import { type PageDocument, type Pane, type Setting } from './layout/pane.ts'
import { paneKeeper } from './layout/pane-keeper.ts'
import { fadeLines } from './layout/scroller.ts'
import { standardPlace } from './standard-place.ts'
import { nextStretch, stretchesOf, type Stretch } from './layout/spreads.ts'
import { pressCounter, zoneOf } from './input/touches.ts'
import { turnHint } from './input/turn-hint.ts'
import { fitToLines, typefaceOf, type CustomFont } from './document/typefaces.ts'

export type ReaderSettings = Look & {
  customFonts: CustomFont[]
  columnCount: 'auto' | '1' | '2'
  readingProgression: 'ltr' | 'rtl' | 'auto'
  topMargin: number
  bottomMargin: number
  /** A bar stands right below the text. */
  bottomDocked: boolean
  /** How much of the bottom edge the bars cover that come and go with the menus. */
  barHeight: number
}
export type ReaderEvents = {
  locatorChange: (locator: Locator & { propLocatorOnPage: boolean }) => void
  selection: (selection: { cleared: true } | (Box & { locator: Locator })) => void
  highlightTap: (tap: Box & { decoration: string }) => void
  showFootnote: (note: Note) => void
  middleTouch: () => void
  /** False where nothing plays from there: then a double click has selected a word. */
  doubleTouch: (locator: Locator) => boolean | void
  endOfBook: () => void
  bookmarksActivate: () => void
  /** Which bookmarks stand on the page, told with each page and after each change. */
  bookmarksShown: (bookmarks: Locator[]) => void
  /** A key that means a page. The app decides whether it turns one: it doesn't while audio plays. */
  pageKey: (step: Step) => void
  /** Outside links open only once the reader has agreed. */
  outsideLink: (address: string) => void
}
export type ReaderStart = {
  settings: ReaderSettings
  marks: Marks
  /** Whether the bars lie over the page's edges now. */
  menusUp: boolean
  locator: Locator | null
}
export type Reader = Awaited<ReturnType<typeof openReader>>

/** Larger chapters aren't laid out before someone turns to them. */
const readyAhead = 500_000
/** Room for what the app shows at the page's edges. */
const edges = { top: 44, bottom: 40, docked: 16, aboveBar: 4 }

/** The page itself, without the app around it: lays out an opened book in `root` and tells what happens on it. */
export async function openReader(
  root: HTMLElement,
  book: OpenPublication,
  first: ReaderStart,
  events: ReaderEvents,
) {
  const files = bookFiles(book)
  const loader = chapterLoader(book, files)
  const { readingOrder, metadata } = book.manifest
  let { settings, marks, menusUp } = first
  let given = first.locator
  let typeface = await typefaceOf(settings.fontFamily, settings.customFonts)

  const direction =
    settings.readingProgression === 'auto' ? metadata.readingProgression : settings.readingProgression
  const stage = document.createElement('div')
  stage.style.cssText = 'position:absolute;inset:0;overflow:hidden'
  const size = () => ({ width: root.clientWidth, height: root.clientHeight })
  const isLandscape = () => root.clientWidth > root.clientHeight
  let landscape = isLandscape()
  const coverFirst = await beginsWithCover(book.manifest, loader)
  let stretches: Stretch[] = plan()
  let current: Pane | undefined
  let visit = 0
  let closed = false

  function plan() {
    return stretchesOf(readingOrder, {
      presentation: metadata.presentation,
      direction,
      landscape,
      coverFirst,
    })
  }
  function setting(): Setting {
    const window = size()
    const { columnCount, fontFamily } = settings
    const lines = linesOf(settings, window)
    const letter = lines.size
    const rules = fitToLines(typeface, fontFamily, lines)
    const hasRoom = isLandscape() && (columnCount === '2' || window.width >= Math.max(700, letter * 42))
    const columns = columnCount !== '1' && hasRoom ? 2 : 1
    return {
      columns,
      measure: letter * 34,
      styles: (page, language) => pageStyles(settings, { page, window, language, rules }),
      faces: typeface.faces,
      marks: markStyles({ ...settings, colorTheme: paper }),
    }
  }
  const pageListener: PageListener = {
    corner: () => root.getBoundingClientRect(),
    press: pressed,
    highlight: (decoration, box) => events.highlightTap({ ...box, decoration }),
    link: (link, page) => void follow(link, page),
    select: (selection) => void tellSelection(selection),
  }
  let selections = 0
  async function tellSelection(selection: Parameters<PageListener['select']>[0]) {
    const mine = ++selections
    if (!selection) return events.selection({ cleared: true })
    const { page, from, to, text, x, y, height } = selection
    const locator = locatorAt(book, page.chapter, page.text, from, { text })
    const place = { href: locator.href, index: page.chapter }
    const bookorbitCfi = await standardPlace(loader, place, from, to).catch(() => undefined)
    if (mine !== selections) return
    events.selection({
      x,
      y,
      height,
      locator: { ...locator, locations: { ...locator.locations, ...(bookorbitCfi && { bookorbitCfi }) } },
    })
  }
  const gestures = pageGestures({
    direction,
    scroller: () => current?.scroller ?? null,
    moveText: (length: number) => turner.moveText(length),
    glideText: (length: number) => turner.glideText(length),
    isBetween: () => turner.offset() !== 0,
    width: () => root.clientWidth,
    turn: (step: Step) => void turn(step),
    key: (step: Step) => events.pageKey(step),
    drag: (pages: number) => turner.drag(pages),
    letGo: (step: Step | undefined) => (step ? void turn(step) : turner.rest()),
  })

  const bytesOf = ({ chapters }: Stretch) =>
    chapters.reduce((sum, chapter) => sum + files.size(readingOrder[chapter]!.href), 0)
  /** Flowing text always keeps the bars' room, so that no line moves as they come and go. A fixed page only shrinks. */
  function margins({ fixed }: Stretch) {
    const { topMargin, bottomMargin, bottomDocked, barHeight } = settings
    const top = fixed && !menusUp ? 0 : edges.top
    const belowText = Math.max(edges.bottom, barHeight + edges.aboveBar)
    const bottom = fixed && !menusUp ? 0 : bottomDocked ? edges.docked : belowText
    return { top: topMargin + top, bottom: bottomMargin + bottom }
  }
  const panes = paneKeeper({
    stage,
    bytesOf,
    open: (stretch, container) =>
      openPane({ book, loader, container, stretch, setting: setting(), direction, onMoved: moved }),
    setting,
    margins,
    textColor: () => settings.colorTheme.foreground,
    opened(pane) {
      for (const page of pane.documents) {
        listenToChapter(page, pageListener)
        gestures.listen(page.doc)
        drawMarks(book, page, marks)
      }
    },
  })

  const turner = pageTurner({
    direction,
    current: () => current,
    neighbour: (step) => panes.ready(stretchBeside(step)),
    want(step) {
      const stretch = stretchBeside(step)
      if (stretch) void makeReady(stretch, step)
      return stretch !== undefined
    },
    async enter(step) {
      const stretch = stretchBeside(step)
      if (!stretch) return false
      const pane = await panes.prepare(stretch)
      toEdge(pane, step)
      become(pane)
      reportSoon()
      return true
    },
    rested: () => {
      tidy()
      scheduleReady()
    },
  })
  function stretchBeside(step: Step): Stretch | undefined {
    const at = current ? stretches.indexOf(current.stretch) : -1
    return stretches[nextStretch(stretches, at, step) ?? -1]
  }
  const toEdge = (pane: Pane, step: Step) => pane.goTo(step > 0 ? 0 : Infinity)
  function become(pane: Pane) {
    current = pane
    pane.element.style.visibility = 'visible'
    pane.element.inert = false
    fadeLines(stage, pane.scroller, margins(pane.stretch))
  }
  const tidy = () => current && panes.tidy(current, [stretchBeside(1), stretchBeside(-1)])
  let readying: ReturnType<typeof setTimeout>
  function scheduleReady() {
    clearTimeout(readying)
    readying = setTimeout(async () => {
      const from = current
      for (const step of [1, -1] as const) {
        const stretch = stretchBeside(step)
        if (!stretch || closed || current !== from) continue
        if (bytesOf(stretch) > readyAhead && !stretch.fixed) continue
        await makeReady(stretch, step)
      }
    }, 80)
  }
  async function makeReady(stretch: Stretch, step: Step) {
    const from = current
    const pane = await panes.prepare(stretch)
    if (current === from && !turner.offset()) toEdge(pane, step)
  }

  // ---- where the reader is
  let last: { pane: Pane; chapter: number; character: number } | undefined
  const holds = (pane: Pane, chapter: number, character: number) => {
    const page = pane.documents.find((one) => one.chapter === chapter)
    return page !== undefined && pane.shows(page, character)
  }
  const isShown = (locator: Locator | null) => {
    const page = locator && current?.documents.find(({ chapter }) => chapter === chapterOf(book, locator))
    return page ? holds(current!, page.chapter, charactersOf(locator, page.doc, page.text)[0]) : false
  }
  function spokenOn(page: PageDocument, from: number): string[] {
    if (!readingOrder[page.chapter]!.properties?.mediaOverlay) return []
    const starts = page.named
    const next = starts.find(({ start }) => start >= from)
    const here =
      next && current?.shows(page, next.start) ? next : starts.findLast(({ start }) => start <= from)
    return here ? [here.id] : []
  }
  function report() {
    const page = current?.documents[0]
    // out of sight nothing stands anywhere
    if (!current || closed || !root.clientWidth) return
    if (!page) {
      events.locatorChange({
        ...locatorAt(book, current.stretch.chapters[0]!, undefined, 0),
        propLocatorOnPage: false,
      })
      return
    }
    const from = current.settle()
    if (last?.pane === current && last.chapter === page.chapter && last.character === from) return
    last = { pane: current, chapter: page.chapter, character: from }
    drawRibbon()
    hint.show(readingOrder[page.chapter]!.properties?.orientation ?? metadata.presentation.orientation)
    const fragments = spokenOn(page, from)
    events.locatorChange({
      ...locatorAt(book, page.chapter, page.text, from, { fragments }),
      propLocatorOnPage: isShown(given),
    })
  }
  /** After the frame that shows the new page, which must not wait for this. */
  const reportSoon = () => requestAnimationFrame(() => setTimeout(report))
  let moving: ReturnType<typeof setTimeout>
  function moved(pane: Pane) {
    if (pane !== current) return
    clearTimeout(moving)
    moving = setTimeout(() => pane === current && report(), 150)
  }

  let arrival: Promise<void> | undefined
  const goTo = (...target: Parameters<typeof visitPlace>) => (arrival = visitPlace(...target))
  async function visitPlace(
    stretch: Stretch,
    chapter: number,
    find: (page: PageDocument) => number,
  ): Promise<void> {
    const mine = ++visit
    const pane = await panes.prepare(stretch)
    if (mine !== visit || closed) return
    turner.still()
    const page = pane.documents.find((one) => one.chapter === chapter)
    if (page) pane.goTo(find(page))
    become(pane)
    tidy()
    reportSoon()
    scheduleReady()
  }
  const placeOf = (locator: Locator) => (page: PageDocument) => charactersOf(locator, page.doc, page.text)[0]
  async function show(locator: Locator) {
    const chapter = chapterOf(book, locator) ?? firstChapter()
    const stretch = stretches.find(({ chapters }) => chapters.includes(chapter))
    if (stretch) await goTo(stretch, chapter, placeOf(locator))
  }
  const firstChapter = () =>
    Math.max(
      0,
      readingOrder.findIndex(({ properties }) => properties?.linear !== false),
    )

  async function turn(step: Step) {
    // who asks for the next page while another place is on its way means the one after that
    await arrival
    // a turn can only be told from an opening by who knows where the book opened
    if (!last) report()
    if (await turner.turn(step)) reportSoon()
    else if (step > 0) events.endOfBook()
  }

  // ---- presses and links
  const press = pressCounter<Press>(
    () => events.middleTouch(),
    ({ page, clientX, clientY, target }) => {
      const caret = page.doc.caretPositionFromPoint?.(clientX, clientY)
      const character = caret
        ? page.text.characterAt(caret.offsetNode, caret.offset)
        : page.text.characterAt(target, 0)
      const spoken = page.named.findLast(({ start }) => start <= character)
      const fragments = spoken ? [spoken.id] : []
      const plays = events.doubleTouch(locatorAt(book, page.chapter, page.text, character, { fragments }))
      if (plays !== false) page.doc.getSelection()?.removeAllRanges()
    },
  )
  function pressed(one: Press) {
    if (!pressedEdge(one.x)) press(one)
  }
  function pressedEdge(x: number): boolean {
    const zone = zoneOf(x, root.clientWidth)
    if (zone === 'middle' || current?.stretch.scrolled) return false
    void turn((zone === 'right') === (direction === 'ltr') ? 1 : -1)
    return true
  }
  /** Around the text there is nothing to be pressed twice. */
  function pressedMargin({ target, clientX }: MouseEvent) {
    if ((target as Element).closest('button')) return
    if (!pressedEdge(clientX - root.getBoundingClientRect().left)) events.middleTouch()
  }
  /** Keys and reading aids go on from the page that is shown now. */
  const readOn = () => current?.documents[0]?.doc.defaultView?.focus()
  async function follow(link: Element, page: PageDocument) {
    const address = linkOf(link)
    const target = followLink(readingOrder[page.chapter]!.href, address)
    if (!target) {
      if (/^(https?|mailto|tel):/i.test(address.trim())) events.outsideLink(address.trim())
      return
    }
    if (target.fragment && isNoteLink(link)) {
      const note = await noteContent(files, loader, target.href, target.fragment).catch(() => null)
      if (note) return events.showFootnote(note)
    }
    const href = files.find(target.href) ?? target.href
    const fragments = target.fragment ? [target.fragment] : []
    const locator: Locator = { href, type: '', locations: { fragments, progression: 0 } }
    const chapter = chapterOf(book, locator)
    if (chapter === undefined) return events.showFootnote(linkedFile(files, href, link.textContent))
    const shownHere =
      target.fragment && chapter === page.chapter ? elementIn(page.doc, target.fragment) : null
    // what stands outside the page's body is no place to go to
    if (shownHere && !page.doc.body.contains(shownHere)) return
    // else the next key, or the next focus on this page, would lead back to the link
    ;(page.doc.activeElement as HTMLElement | SVGElement | null)?.blur()
    await show(locator)
    readOn()
  }

  // ---- marks
  const ribbon = bookmarkRibbon(() => events.bookmarksActivate())
  function drawRibbon() {
    ribbon.style.top = `${settings.topMargin}px`
    const shown = marks.bookmarks.filter(isShown)
    // under the bars, only its end would stick out
    ribbon.hidden = menusUp || !shown.length
    events.bookmarksShown(shown)
  }
  const redraw = () => {
    for (const pane of panes.all()) for (const page of pane.documents) drawMarks(book, page, marks)
  }

  // ---- layout
  const paint = () => {
    root.style.background = settings.colorTheme.background
  }
  function layOutAgain() {
    // out of sight there is no room: it has to wait until the view is shown again
    if (!current || !root.clientWidth) return
    turner.still()
    panes.layOutAgain(current)
    fadeLines(stage, current.scroller, margins(current.stretch))
    scheduleReady()
  }
  let known = size()
  const resized = new ResizeObserver(() => {
    const now = size()
    if (now.width === known.width && now.height === known.height) return
    known = now
    if (!now.width || !now.height) return
    if (isLandscape() !== landscape && stretches.some(({ fixed }) => fixed)) {
      landscape = isLandscape()
      const chapter = current?.documents[0]?.chapter ?? firstChapter()
      stretches = plan()
      const stretch = stretches.find(({ chapters }) => chapters.includes(chapter))!
      const place = last?.character ?? 0
      void goTo(stretch, chapter, () => place)
    } else {
      layOutAgain()
      reportSoon()
    }
  })

  const turnAndRead = (step: Step) => void turn(step).then(readOn)
  const buttons = [
    pageButton('Previous page', -1, turnAndRead),
    pageButton('Next page', 1, turnAndRead),
  ] as const

  paint()
  root.append(buttons[0], stage, buttons[1], ribbon)
  const hint = turnHint(root)
  gestures.listen(root)
  root.addEventListener('click', pressedMargin)
  const ending = new AbortController()
  gestures.listenToIdleKeys(root, ending.signal)
  resized.observe(root)
  if (given) await show(given)
  else
    await goTo(
      stretches.find(({ chapters }) => chapters.includes(firstChapter()))!,
      firstChapter(),
      () => 0,
    )

  return {
    /** Goes there unless the page holds the place already. */
    async show(locator: Locator) {
      given = locator
      if (!isShown(locator)) await show(locator)
    },
    /** Reads a chapter's file again. If it is being shown, it is then shown from its start. */
    async reload(href: string, newFiles: readonly string[]) {
      files.add(newFiles)
      const chapter = readingOrder.findIndex((link) => link.href === href)
      const stretch = stretches.find(({ chapters }) => chapters.includes(chapter))
      const old = stretch && (await panes.forget(stretch))
      if (!old) return
      if (old === current) await goTo(stretch, chapter, () => 0)
      else turner.still()
      old.close()
      scheduleReady()
    },
    /** For a listener that comes later than the page. */
    reportAnew() {
      last = undefined
      reportSoon()
    },
    turn,
    /** The documents on the page now. */
    documents: () => current?.documents ?? [],
    async set(next: ReaderSettings) {
      if (next === settings) return
      settings = next
      typeface = await typefaceOf(next.fontFamily, next.customFonts)
      if (closed || settings !== next) return
      paint()
      layOutAgain()
    },
    /** The bars came or went. */
    cover(next: boolean) {
      if (next === menusUp) return
      menusUp = next
      panes.placeAgain()
      drawRibbon()
    },
    mark(next: Marks) {
      if (next === marks) return
      marks = next
      redraw()
      drawRibbon()
    },
    close() {
      closed = true
      resized.disconnect()
      clearTimeout(readying)
      clearTimeout(moving)
      turner.still()
      panes.close()
      loader.close()
      ending.abort()
    },
  }
}
