/**
 * All of foliate-js that lays out pages: two elements, one that lays a chapter out in columns and one that scales
 * pages of a fixed size. It promises no stable interface, so its exact version is pinned and nothing else imports it.
 */
import 'foliate-js/fixed-layout.js'
import 'foliate-js/paginator.js'

type Section = { load: () => string; pageSpread?: 'left' | 'right' | 'center' }
type Anchor = number | Range | Element

type Common = HTMLElement & {
  open(book: {
    dir: 'ltr' | 'rtl'
    sections: Section[]
    rendition?: { spread?: 'none' | 'both'; viewport?: { width: number; height: number } }
  }): void
  goTo(target: { index: number; anchor?: Anchor | ((doc: Document) => Anchor) }): Promise<void>
  destroy(): void
}
/**
 * `page` counts from 1. What `scrollToAnchor` was given last stays on the page when the layout changes. `snap` and
 * `scrollBy` are how the library follows fingers.
 */
export type Columns = Common & {
  readonly page: number
  /** Two more than there are: the library keeps an empty one at either end. */
  readonly pages: number
  readonly size: number
  readonly start: number
  readonly end: number
  readonly viewSize: number
  containerPosition: number
  snap(x: number, y: number): void
  scrollBy(x: number, y: number): void
  scrollToAnchor(anchor: Anchor): Promise<void>
  next(distance?: number): Promise<void>
  prev(distance?: number): Promise<void>
  /** Before the book's own styles, and after them. */
  setStyles(styles: [string, string]): void
  render(): void
}
export type Relocation = { reason: string | null; range: Range | null }

export const createColumns = () => document.createElement('foliate-paginator') as Columns
export const createFixedPages = () => document.createElement('foliate-fxl') as Common
