import type { OpenPublication } from '#host/publications/manifest.ts'
import { readChapterText, type ChapterText } from './chapter-text.ts'
import type { ChapterLoader, LoadedChapter } from './chapter-loader.ts'
import { createColumns, createFixedPages, type Relocation } from './layout-library.ts'
import { fitWideParts, widenLetters } from './page-fitting.ts'
import type { Size } from './page-size.ts'
import type { Stretch } from './stretches.ts'

export type PageDocument = {
  chapter: number
  doc: Document
  readonly text: ChapterText
  /** Every element that has an id, by the character that it begins with: spoken sentences are known by these. */
  readonly named: { id: string; start: number }[]
}
export type Anchor = number | Range
/** How flowing text is set: `styles` before and after the book's own. */
export type Setting = {
  columns: number
  /** The widest that a column may be. */
  measure: number
  styles: (page: Size, language: string) => [before: string, after: string]
}

/** One stretch of the book, laid out. The one being read and its neighbours stand ready, so that no turn has to wait. */
export type Pane = {
  stretch: Stretch
  element: HTMLElement
  documents: PageDocument[]
  /** Moves one page; false where the stretch ends. */
  turn: (step: 1 | -1) => boolean
  canTurn: (step: 1 | -1) => boolean
  goTo: (document: PageDocument, anchor: Anchor) => void
  /** What of this document can be seen now, as characters. */
  visible: (document: PageDocument) => [from: number, to: number]
  /** Moves the text under the page, by a share of its width; null where pages don't lie beside each other. */
  shift: ((share: number) => void) | null
  /** Lays the text out anew; the first words of the page stay on it. */
  restyle: (setting: Setting) => void
  settle: () => void
  close: () => void
}

const pageDocument = (chapter: number, doc: Document): PageDocument => {
  let text: ChapterText | undefined
  let named: PageDocument['named'] | undefined
  return {
    chapter,
    doc,
    get text() {
      return (text ??= readChapterText(doc))
    },
    get named() {
      return (named ??= [...doc.querySelectorAll('body [id]')].map((element) => ({
        id: element.id,
        start: this.text.characterAt(element, 0),
      })))
    },
  }
}
const nextFrame = () => new Promise((done) => requestAnimationFrame(done))

type Needs = {
  book: OpenPublication
  loader: ChapterLoader
  container: HTMLElement
  stretch: Stretch
  setting: Setting
  direction: 'ltr' | 'rtl'
  /** The text moved without being asked to: new fonts came, a reading aid scrolled it, a selection grew over its edge. */
  onMoved: (pane: Pane) => void
}

export async function openPane(needs: Needs): Promise<Pane> {
  const { loader, stretch, book } = needs
  const loaded = await Promise.all(
    stretch.chapters.map((chapter) => loader.load(book.manifest.readingOrder[chapter]!, stretch.fixed)),
  )
  try {
    return await (stretch.fixed ? openFixed(needs, loaded) : openFlowing(needs, loaded[0]!))
  } catch (error) {
    for (const { release } of loaded) release()
    throw error
  }
}

async function openFixed(
  { book, container, stretch, direction }: Needs,
  loaded: LoadedChapter[],
): Promise<Pane> {
  const pages = createFixedPages()
  const documents: PageDocument[] = []
  pages.addEventListener('load', (event) => {
    const { doc, index } = (event as CustomEvent<{ doc: Document; index: number }>).detail
    documents.push(pageDocument(stretch.chapters[index]!, doc))
  })
  const sides = ['left', 'right'] as const
  const sections = loaded.map(({ address }, index) => ({
    load: () => address,
    pageSpread: loaded.length > 1 ? sides[index] : ('center' as const),
  }))
  pages.open({
    dir: 'ltr',
    sections,
    rendition: {
      spread: loaded.length > 1 ? 'both' : 'none',
      viewport: book.manifest.metadata.presentation.viewport,
    },
  })
  container.append(pages)
  await pages.goTo({ index: 0 })
  if (direction === 'rtl') documents.reverse()
  return {
    stretch,
    element: container,
    documents,
    turn: () => false,
    canTurn: () => false,
    goTo() {},
    visible: ({ text }) => [0, text.text.length],
    shift: null,
    restyle() {},
    settle() {},
    close() {
      pages.destroy()
      container.remove()
      for (const { release } of loaded) release()
    },
  }
}

async function openFlowing(needs: Needs, loaded: LoadedChapter): Promise<Pane> {
  const { container, stretch, direction, onMoved } = needs
  const columns = createColumns()
  const chapter = stretch.chapters[0]!
  const language = [needs.book.manifest.metadata.language ?? ''].flat()[0]!
  let { setting } = needs
  let shown: Range | null = null
  let busy = 0

  // the library follows fingers on its own, but not where text runs against the book's direction
  const snap = columns.snap.bind(columns)
  columns.snap = () => {}
  columns.scrollBy = () => {}

  const place = () => {
    const { width } = container.getBoundingClientRect()
    const count = setting.columns
    const attributes: Record<string, string> = {
      margin: '0px',
      gap: width < 500 ? '6.5%' : '7%',
      'max-column-count': String(count),
      'max-inline-size': `${Math.floor(Math.min(setting.measure, width / count))}px`,
      'max-block-size': '1600px',
    }
    if (stretch.scrolled) attributes.flow = 'scrolled'
    for (const [name, value] of Object.entries(attributes))
      if (columns.getAttribute(name) !== value) columns.setAttribute(name, value)
  }
  const pageOf = (): Size => {
    const { width, height } = container.getBoundingClientRect()
    return { width: Math.min(setting.measure, width / setting.columns) * 0.92, height }
  }
  const dress = () => columns.setStyles(setting.styles(pageOf(), language))
  const without = <T>(work: () => T): T => {
    busy++
    try {
      return work()
    } finally {
      busy--
    }
  }

  let page: PageDocument | undefined
  columns.addEventListener('load', (event) => {
    const { doc } = (event as CustomEvent<{ doc: Document }>).detail
    page = pageDocument(chapter, doc)
    widenLetters(doc)
  })
  // the page as it was last settled on: while it slides, the library counts another one
  let at = 1
  columns.addEventListener('relocate', (event) => {
    shown = (event as CustomEvent<Relocation>).detail.range
    at = columns.page
    if (!busy && pane) onMoved(pane)
  })
  let pane: Pane | undefined
  columns.open({ dir: direction, sections: [{ load: () => loaded.address }] })
  place()
  dress()
  container.append(columns)
  await columns.goTo({ index: 0, anchor: 0 })
  const document = page!
  const { doc } = document
  const { writingMode } = doc.defaultView!.getComputedStyle(doc.body)
  const vertical = writingMode.startsWith('vertical')
  const fit = () => {
    const column = parseFloat(doc.defaultView!.getComputedStyle(doc.documentElement).columnWidth)
    if (column) fitWideParts(doc, column)
  }
  fit()

  // velocity of a finger that moves the text by one page
  const forward = () => (!vertical && columns.getAttribute('dir') === 'rtl' ? -1 : 1)
  const canTurn = (step: 1 | -1) =>
    stretch.scrolled
      ? step > 0
        ? columns.viewSize - columns.end > 2
        : columns.start > 2
      : step > 0
        ? at < columns.pages - 2
        : at > 1
  const settle = () => {
    if (!stretch.scrolled) without(() => snap(0, 0))
  }
  settle()

  pane = {
    stretch,
    element: container,
    documents: [document],
    canTurn,
    turn(step) {
      if (!canTurn(step)) return false
      if (stretch.scrolled) void (step > 0 ? columns.next() : columns.prev())
      else without(() => snap(step * forward(), step * forward()))
      return true
    },
    goTo(_, anchor) {
      without(() => {
        void columns.scrollToAnchor(anchor)
        if (!stretch.scrolled) snap(0, 0)
      })
    },
    visible({ text }) {
      if (!shown) return [0, text.text.length]
      const from = text.characterAt(shown.startContainer, shown.startOffset)
      const to = text.characterAt(shown.endContainer, shown.endOffset)
      const blank = /^\s*/.exec(text.text.slice(from, from + 200))![0].length
      return [from + blank, Math.max(to, from + blank + 1)]
    },
    shift:
      vertical || stretch.scrolled
        ? null
        : (share) => {
            columns.containerPosition = (at + share) * columns.size * forward()
          },
    restyle(next) {
      setting = next
      place()
      dress()
      fit()
    },
    settle,
    close() {
      container.style.visibility = 'hidden'
      void Promise.race([doc.fonts.ready, new Promise((done) => setTimeout(done, 2000))])
        // the library still draws once after its last change
        .then(nextFrame)
        .then(() => {
          columns.destroy()
          container.remove()
          loaded.release()
        })
    },
  }
  return pane
}
