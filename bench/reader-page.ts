import '../e2e/reader-page.ts'
import { EPUB } from 'foliate-js/epub.js'
import 'foliate-js/view.js'
import type { Locator } from '#app/lib/publication/locator.ts'
import { fileAddress } from '#app/platform/bridge/device.ts'
import { readChapterText, type ChapterText } from '#app/platform/reader/document/chapter-text.ts'

type LibraryView = HTMLElement & {
  open(book: unknown): Promise<void>
  renderer: { goTo(target: { index: number }): Promise<void> }
  close(): void
}

/** Resolves after the next frame. */
const painted = () => new Promise<void>((done) => requestAnimationFrame(() => setTimeout(done)))

/**
 * Opens a book with only the rendering library, as in its example. Returns the milliseconds until the first page is
 * visible.
 */
async function openBare(folder: string, paths: string[]): Promise<number> {
  const from = performance.now()
  const load = async (path: string) => (paths.includes(path) ? fetch(fileAddress(folder + path)) : undefined)
  const book = await new EPUB({
    loadText: async (path: string) => (await load(path))?.text() ?? null,
    loadBlob: async (path: string) => (await load(path))?.blob() ?? null,
    getSize: () => 1024,
  }).init()
  const bare = document.createElement('foliate-view') as LibraryView
  bare.style.cssText = 'position:fixed;inset:0'
  document.body.append(bare)
  await bare.open(book)
  await bare.renderer.goTo({ index: 0 })
  await painted()
  const took = performance.now() - from
  bare.close()
  bare.remove()
  return took
}

/** Opens the same book in our reader. */
async function openOurs(folder: string): Promise<number> {
  view.close()
  await painted()
  const from = performance.now()
  await view.open(folder)
  // Sent after the first frame with the page, like the end of `painted`
  const { at } = await report()
  return at - from
}
async function report() {
  for (;;) {
    const place = said.find(({ event }) => event === 'onLocatorChange')
    said.length = 0
    if (place) return place
    await painted()
  }
}
/** Resolves to the next position that the reader reports. */
const reported = async () => (await report()).record as Locator

const texts = new WeakMap<Document, ChapterText>()
/** Returns the visible documents, with their text. */
const pages = () =>
  [...document.querySelectorAll('iframe')].flatMap((frame) => {
    if (!frame.checkVisibility({ visibilityProperty: true })) return []
    const doc = frame.contentDocument!
    if (!texts.has(doc)) texts.set(doc, readChapterText(doc))
    return [{ doc, text: texts.get(doc)! }]
  })
const isShown = () => pages().length > 0
/** Returns whether a letter of the current chapter is inside the window. */
function isOnPage(character: number): boolean {
  const [shown] = pages()
  if (!shown) return false
  const { doc, text } = shown
  const { left, top } = doc.defaultView!.frameElement!.getBoundingClientRect()
  return [...text.rangeOf(character, character + 1).getClientRects()].some(
    ({ x, y, width }) =>
      width && x + left >= 0 && x + left < innerWidth && y + top >= 0 && y + top < innerHeight,
  )
}
/** Returns the first letter of the page, determined without the reader. */
function firstOnPage(): number {
  const { text } = pages()[0]!.text
  for (const { index } of text.matchAll(/\S+/g)) if (isOnPage(index)) return index
  throw new Error('The page is empty')
}

const tools = { openBare, openOurs, reported, painted, isShown, isOnPage, firstOnPage }
Object.assign(globalThis, { readerTools: tools })
declare global {
  var readerTools: typeof tools
}
