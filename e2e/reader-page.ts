import '#app/start-device.ts'
import { createElement } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { openPublication, nativePlayer } from '#app/core/native/native-player.ts'
import { currentDialog } from '#app/platform/display/dialogs.ts'
import { EPUBView, type EPUBViewHandle, type EPUBViewProps } from '#app/platform/reader/epub-view.tsx'
import { publications } from '#app/platform/storage/publications.ts'

const said: { event: string; record: any; at: number }[] = []
const tell = (event: string) => (record?: unknown) => void said.push({ event, record, at: performance.now() })
const listeners = Object.fromEntries(
  [
    'onLocatorChange',
    'onSelection',
    'onHighlightTap',
    'onShowFootnote',
    'onMiddleTouch',
    'onDoubleTouch',
    'onEndOfBookReached',
    'onBookmarksActivate',
  ].map((event) => [event, tell(event)]),
)

document.body.style.margin = '0'
function rootAt(left: string) {
  const place = document.createElement('main')
  place.style.cssText = `position:fixed;top:0;left:${left};width:100%;height:100%;display:flex`
  document.body.append(place)
  return createRoot(place)
}
const root = rootAt('0')
const rootBeside = rootAt('200%')

let props: EPUBViewProps | undefined
const handle: { current: EPUBViewHandle | null } = { current: null }
const draw = () =>
  root.render(
    props ? createElement(EPUBView, { ...listeners, ...props, key: props.bookUuid, ref: handle }) : null,
  )

nativePlayer.addListener('storyteller:keydown', ({ keyCode }) =>
  keyCode === 92 ? handle.current?.goBackward() : handle.current?.goForward(),
)

/** The reader as on a screen. All of its events are recorded in `said`. */
const view = {
  /** The folder of an unpacked book is also its uuid. */
  async open(folder: string, more: Partial<EPUBViewProps> = {}) {
    said.length = 0
    const manifest = await openPublication(folder, folder)
    props = { ...more, bookUuid: folder }
    draw()
    return manifest
  },
  /** Opens the book in a hidden view, as a book's page does. */
  async openAhead(folder: string, more: Partial<EPUBViewProps>) {
    await openPublication(folder, folder)
    rootBeside.render(createElement(EPUBView, { ...listeners, ...more, prewarm: true, bookUuid: folder }))
  },
  set(more: Partial<EPUBViewProps>) {
    props = { ...props!, ...more }
    draw()
  },
  close() {
    props = undefined
    // At once: React would draw only the next book, and a book that is opened again would stay at its last page
    flushSync(draw)
    rootBeside.render(null)
  },
  forward: () => handle.current!.goForward(),
  backward: () => handle.current!.goBackward(),
  question: currentDialog,
  publications,
}
const page = { view, said }
Object.assign(globalThis, page)
declare global {
  var view: typeof page.view
  var said: typeof page.said
}
