import type { OpenPublication } from '#host/publications/manifest.ts'
import { readChapterText, type ChapterText } from '#app/platform/reader/document/chapter-text.ts'
import type { ChapterLoader } from '#app/platform/reader/document/chapter-loader.ts'
import type { Size } from './page-size.ts'
import type { Scroller } from './scroller.ts'
import type { Stretch } from './spreads.ts'

export type PageDocument = {
  chapter: number
  doc: Document
  readonly text: ChapterText
  /** Every element that has an id, by the character that it begins with: spoken sentences are known by these. */
  readonly named: { id: string; start: number }[]
}
/** How flowing text is set: `styles` before and after the book's own. */
export type Setting = {
  columns: number
  /** The widest that a column may be. */
  measure: number
  styles: (page: Size, language: string) => [before: string, after: string]
  /** The reader's typeface. */
  faces: FontFace[]
  /** All that is added to pages which keep their own look: the colours of marks. */
  marks: string
}

/** One stretch of the book, laid out. The one being read and its neighbours stand ready, so that no turn has to wait. */
export type Pane = {
  stretch: Stretch
  element: HTMLElement
  /** In reading order; none when the stretch couldn't be opened. */
  documents: PageDocument[]
  canTurn: (step: 1 | -1) => boolean
  /** Moves text that isn't cut into pages, in place of `turn`. */
  scroller: Scroller | null
  /** Moves one page; false where the stretch ends. */
  turn: (step: 1 | -1) => boolean
  /** Shows the page with this character of the text: the first page with 0, the last one with Infinity. */
  goTo: (character: number) => void
  /** The character that the page begins with. From then on it stays on the page whenever the layout changes. */
  settle: () => number
  /** Whether this character of a document is on the page. */
  shows: (page: PageDocument, character: number) => boolean
  /** Moves the text under the page, by a share of its width; null where pages don't lie beside each other. */
  shift: ((share: number) => void) | null
  /** Lays the text out anew; the first words of the page stay on it. */
  restyle: (setting: Setting) => void
  close: () => void
}
export type PaneNeeds = {
  book: OpenPublication
  loader: ChapterLoader
  container: HTMLElement
  stretch: Stretch
  setting: Setting
  direction: 'ltr' | 'rtl'
  /** The text moved without being asked to: new fonts came, a reading aid scrolled it, a selection grew over its edge. */
  onMoved: (pane: Pane) => void
}

export const pageDocument = (chapter: number, doc: Document): PageDocument => {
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
