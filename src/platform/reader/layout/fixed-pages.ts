/**
 * The element of foliate-js that scales pages of a fixed size. It promises no stable interface, so its exact version is
 * pinned and nothing else imports it.
 */
import 'foliate-js/fixed-layout.js'

type Section = { load: () => string; pageSpread?: 'left' | 'right' | 'center' }

type FixedPages = HTMLElement & {
  open(book: {
    dir: 'ltr' | 'rtl'
    sections: Section[]
    rendition?: { spread?: 'none' | 'both'; viewport?: { width: number; height: number } }
  }): void
  goTo(target: { index: number }): Promise<void>
  destroy(): void
}

export const createFixedPages = () => document.createElement('foliate-fxl') as FixedPages
