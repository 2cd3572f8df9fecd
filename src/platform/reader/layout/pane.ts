import type { ChapterLoader } from '#app/platform/reader/document/chapter-loader.ts'
import { readChapterText, type ChapterText } from '#app/platform/reader/document/chapter-text.ts'
import type { OpenPublication } from '#host/publications/manifest.ts'
import type { Size } from './page-size.ts'
import type { Scroller } from './scroller.ts'
import type { Section } from './sections.ts'

export type PageDocument = {
  chapter: number
  doc: Document
  readonly text: ChapterText
  /** The elements that have an id, with the character at which each begins. Narrated sentences are found by them. */
  readonly named: { id: string; start: number }[]
  /** The links, with the character at which each begins. */
  readonly links: { link: HTMLElement; start: number }[]
  /** The character to which the reader itself has moved the caret, so that keys begin on the page. */
  caret?: number
}
/** The settings of the layout, which depend on the user's settings and the size of the view. */
export type LayoutSettings = {
  columns: number
  /** The maximum width of a column. */
  maxColumnWidth: number
  /** The style sheets that go before and after the book's own. */
  styles: (page: Size, language: string) => [before: string, after: string]
  /** The background, if the book's own colours are shown on it: dark pages have none. */
  background: string | null
  /** The fonts of the chosen typeface. */
  faces: FontFace[]
  /** The style sheet for fixed pages, which have their own design: it contains only the colours of highlights. */
  marks: string
}

/**
 * A laid-out section of the book. The neighbours of the current one are open too, so that turning pages never has to
 * wait.
 */
export type Pane = {
  section: Section
  element: HTMLElement
  /** In reading order; none when the section couldn't be opened. */
  documents: PageDocument[]
  canTurn: (step: 1 | -1) => boolean
  /** For scrolled text, which uses this instead of `turn`. */
  scroller: Scroller | null
  /** Turns one page. Returns false at the end of the section. */
  turn: (step: 1 | -1) => boolean
  /**
   * Shows the page with this character of the text: the first page with 0, the last one with Infinity. Of two fixed
   * pages side by side, `document` is the requested one.
   */
  goTo: (character: number, document?: PageDocument) => void
  /** Returns the document that contains the position: of two fixed pages the requested one, else the first. */
  documentAtPlace: () => PageDocument | undefined
  /** Returns the first character of the page. From then on, it stays on the page whenever the layout changes. */
  pageStart: () => number
  /** Returns whether this character of a document is on the visible page. */
  isShown: (page: PageDocument, character: number) => boolean
  /** Shifts the text by a fraction of the page's width. Null if pages aren't beside each other. */
  shift: ((share: number) => void) | null
  /** Lays out the text again. The first words of the page stay on it, or with `keepsPlace` the reported ones. */
  relayout: (layoutSettings: LayoutSettings, options: { keepsPlace: boolean }) => void
  close: () => void
}
export type PaneNeeds = {
  book: OpenPublication
  loader: ChapterLoader
  container: HTMLElement
  section: Section
  layoutSettings: LayoutSettings
  direction: 'ltr' | 'rtl'
  /** Called when the text moved without a turn: a screen reader scrolled it, or a selection grew over its edge. */
  onMoved: (pane: Pane) => void
}

export const pageDocument = (chapter: number, doc: Document): PageDocument => {
  let text: ChapterText | undefined
  let named: PageDocument['named'] | undefined
  let links: PageDocument['links'] | undefined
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
    get links() {
      return (links ??= Array.from(doc.links, (link) => ({ link, start: this.text.characterAt(link, 0) })))
    },
  }
}
