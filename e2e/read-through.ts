import type { EPUBViewProps } from '#app/platform/reader/epub-view.tsx'
import type { AnyPage } from '../test/browsers.ts'

type ReadChapter = {
  href: string
  pages: number
  words: number
  /** The words that were on no page, or cut off there. */
  missing: string[]
}

/**
 * Opens a book in the page of `reader-page.ts`, turns all of its pages as a reader does, and returns for each chapter which
 * words were never visible. Words that the chapter hides, such as notes, don't count.
 */
export const readThrough = (
  page: AnyPage,
  folder: string,
  props: Partial<EPUBViewProps> = {},
): Promise<ReadChapter[]> =>
  page.evaluate(
    async ([address, more]) => {
      async function nextEvent() {
        for (const until = performance.now() + 30_000; performance.now() < until;) {
          const at = said.findIndex(({ event }) => /^on(LocatorChange|EndOfBookReached)$/.test(event))
          if (at >= 0) return said.splice(0, at + 1).at(-1)!
          await new Promise((done) => setTimeout(done, 2))
        }
        throw new Error('The page was not turned')
      }
      const shownFrame = () =>
        [...document.querySelectorAll('iframe')].find((frame) =>
          frame.checkVisibility({ visibilityProperty: true }),
        )!
      type Chapter = { href: string; frame: HTMLIFrameElement; pages: { x: number; y: number }[] }
      type Box = { left: number; right: number; top: number; bottom: number }

      function wordsOf({ href, frame, pages }: Chapter) {
        const doc = frame.contentDocument!
        const root = doc.documentElement
        const isIn = (box: Box, around: Box) => {
          const seenWidth = Math.min(box.right, around.right) - Math.max(box.left, around.left)
          const seenHeight = Math.min(box.bottom, around.bottom) - Math.max(box.top, around.top)
          return seenWidth > 0.75 * (box.right - box.left) && seenHeight > 0.75 * (box.bottom - box.top)
        }
        const { scrollLeft, scrollTop, clientWidth, clientHeight } = root
        const shown = pages.map(({ x, y }) => {
          const [left, top] = [x - scrollLeft, y - scrollTop]
          return { left, top, right: left + clientWidth, bottom: top + clientHeight }
        })
        const isOnPage = (box: Box) => shown.some((around) => isIn(box, around))
        /** The boxes that cut off what is in them, by the element that contains the text. */
        const clips = new Map<Element, Element[]>()
        function clipsOf(element: Element): Element[] {
          let found = clips.get(element)
          if (!found) {
            const above = element.parentElement && element !== doc.body ? clipsOf(element.parentElement) : []
            const { overflow, display } = doc.defaultView!.getComputedStyle(element)
            const cuts = element !== doc.body && overflow !== 'visible' && display !== 'inline'
            clips.set(element, (found = cuts ? [...above, element] : above))
          }
          return found
        }
        const missing: string[] = []
        let words = 0
        const texts = doc.createTreeWalker(doc.body, NodeFilter.SHOW_TEXT)
        const range = doc.createRange()
        while (texts.nextNode()) {
          const text = texts.currentNode as Text
          const parent = text.parentElement!
          for (const { index, 0: word } of text.data.matchAll(/[\p{L}\p{N}\p{M}\u00ad]+/gu)) {
            range.setStart(text, index)
            range.setEnd(text, index + word.length)
            const boxes = [...range.getClientRects()].filter(({ width, height }) => width && height)
            if (!boxes.length) continue
            words++
            const around = clipsOf(parent)
            // What a box lets the reader scroll to is as good as seen
            const scrolls = around.find((element) => element.matches('.lectern-scrolls'))
            const seen = scrolls
              ? [...scrolls.getClientRects()].some(isOnPage)
              : boxes.every(
                  (box) =>
                    isOnPage(box) &&
                    around.every((element) => [...element.getClientRects()].some((one) => isIn(box, one))),
                )
            if (!seen) missing.push(word)
          }
        }
        return { href, pages: pages.length, words, missing }
      }

      view.close()
      // Otherwise the view of the same book would stay, at its last page
      while (document.querySelector('iframe')) await new Promise((done) => setTimeout(done, 2))
      await view.open(address, more)
      const chapters: ReadChapter[] = []
      let current: Chapter | undefined
      for (;;) {
        const { event, record } = await nextEvent()
        const isEnd = event === 'onEndOfBookReached'
        const frame = shownFrame()
        if (current && (isEnd || current.frame !== frame)) chapters.push(wordsOf(current))
        if (isEnd) return chapters
        if (current?.frame !== frame) current = { href: record.href, frame, pages: [] }
        const { scrollLeft: x, scrollTop: y } = frame.contentDocument!.documentElement
        current.pages.push({ x, y })
        view.forward()
      }
    },
    [folder, props as object] as const,
  )
