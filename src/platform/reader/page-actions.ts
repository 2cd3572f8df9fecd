import type { Locator } from '#app/lib/publication/locator.ts'
import type { OpenPublication } from '#host/publications/manifest.ts'
import { cfiOf } from './cfi.ts'
import type { BookFiles } from './document/book-files.ts'
import type { ChapterLoader } from './document/chapter-loader.ts'
import type { PageListener, Press } from './input/page-events.ts'
import { pressCounter } from './input/taps.ts'
import { caretAt } from './layout/caret.ts'
import type { PageDocument } from './layout/pane.ts'
import { resolveLink } from './links.ts'
import { locatorAt } from './locating.ts'
import type { ReaderEvents } from './reader-events.ts'
import { sentenceAt } from './sentence-keys.ts'

type Options = {
  root: HTMLElement
  book: OpenPublication
  files: BookFiles
  loader: ChapterLoader
  events: ReaderEvents
  /** Turns the page for a tap at its edge. Returns false for one in its middle. */
  turnAtEdge: (x: number) => boolean
  /** Goes to a place in the book, and gives its page the focus. */
  follow: (locator: Locator) => Promise<void>
}

/** Returns what happens when the user taps a page, follows a link or selects text. */
export function pageActions({
  root,
  book,
  files,
  loader,
  events,
  turnAtEdge,
  follow,
}: Options): PageListener {
  const onPress = pressCounter<Press>(
    () => events.middleTouch(),
    ({ page, clientX, clientY, target }) => {
      const caret = caretAt(page.doc, clientX, clientY)
      const character = caret
        ? page.text.characterAt(caret.node, caret.offset)
        : page.text.characterAt(target, 0)
      const named = page.named.findLast(({ start }) => start <= character)
      const fragments = named ? [named.id] : []
      const { from, to } = sentenceAt(page.text.text, character, book.manifest.metadata.language)
      const text = to > from ? { highlight: page.text.text.slice(from, to) } : undefined
      const plays = events.doubleTouch(locatorAt(book, page.chapter, page.text, from, { fragments, text }))
      if (plays !== false) page.doc.getSelection()?.removeAllRanges()
    },
  )

  async function openLink(link: Element, page: PageDocument) {
    const destination = await resolveLink(link, page, { book, files, loader })
    if (!destination) return
    if ('address' in destination) return events.outsideLink(destination.address)
    if ('note' in destination) return events.showFootnote(destination.note)
    // If the link kept the focus, the next key would return to its page
    ;(page.doc.activeElement as HTMLElement | SVGElement | null)?.blur()
    await follow(destination.locator)
  }

  let hasTurned = false
  let selections = 0
  async function reportSelection(selection: Parameters<PageListener['select']>[0]) {
    const id = ++selections
    if (!selection) return events.selection({ cleared: true })
    const { page, from, to, text, x, y, height } = selection
    const locator = locatorAt(book, page.chapter, page.text, from, { text })
    const place = { href: locator.href, index: page.chapter }
    const bookorbitCfi = await cfiOf(loader, place, from, to).catch(() => undefined)
    if (id !== selections) return
    events.selection({
      x,
      y,
      height,
      locator: { ...locator, locations: { ...locator.locations, ...(bookorbitCfi && { bookorbitCfi }) } },
    })
  }

  return {
    viewRect: () => root.getBoundingClientRect(),
    press: (press) => {
      hasTurned = turnAtEdge(press.x)
      if (!hasTurned) onPress(press)
    },
    hasTurned: () => hasTurned,
    highlight: (decoration, box) => events.highlightTap({ ...box, decoration }),
    link: (link, page) => void openLink(link, page),
    select: (selection) => void reportSelection(selection),
  }
}
