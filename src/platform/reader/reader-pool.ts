import { onNativeEvent } from '#app/platform/bridge/native-events.ts'
import { publications } from '#app/platform/storage/publications.ts'
import { typefaceOf } from './document/typefaces.ts'
import { showFailure } from './failure-message.ts'
import { type IdleKeys, idleKeys } from './input/idle-keys.ts'
import type { ReaderEvents } from './reader-events.ts'
import type { Reader, ReaderState } from './reader.ts'

type View = {
  /** Set for a hidden view that only opens the book in advance. */
  prewarm: boolean
  events: ReaderEvents
  /** Returns what the view should show now. */
  state: () => ReaderState
}
export type HeldReader = {
  /** Calls `use` once the book is open, but not when it can't be opened or was released before. */
  with: (use: (reader: Reader) => unknown) => void
  release: () => void
}
type PooledReader = {
  bookUuid: string
  element: HTMLElement
  events: ReaderEvents | null
  reader: Promise<Reader | null>
  keys: IdleKeys
  released: boolean
}

/**
 * The reader that was opened in advance and waits for a view. There is only one: a book's page opens it again each time
 * that it comes to the front.
 */
let prewarmed: PooledReader | undefined

/** Whether the browser can move a frame within the page without loading it again. */
const canMove = typeof Element !== 'undefined' && 'moveBefore' in Element.prototype

function open(bookUuid: string, container: HTMLElement, state: () => ReaderState): PooledReader {
  const element = document.createElement('div')
  element.className = 'book-pages'
  element.style.cssText = 'position:absolute;inset:0;overflow:hidden'
  container.append(element)
  const keys = idleKeys(element)
  const pooled: PooledReader = {
    bookUuid,
    element,
    events: null,
    reader: Promise.resolve(null),
    keys,
    released: false,
  }
  // The view that shows the book, and with it the listeners, can change
  const events = new Proxy({} as ReaderEvents, {
    get:
      (_, name: keyof ReaderEvents) =>
      (...given: unknown[]) =>
        (pooled.events?.[name] as ((...given: unknown[]) => void) | undefined)?.(...given),
  })
  pooled.reader = (async () => {
    // Loads the font in parallel
    const { fontFamily, customFonts } = state().settings
    void typefaceOf(fontFamily, customFonts)
    // The code for the layout is loaded with the first book
    const [{ openReader }, book] = await Promise.all([
      import('./reader.ts'),
      publications.describePublication(bookUuid),
    ])
    if (pooled.released) return null
    const reader = await openReader(element, book, state(), events, keys)
    if (!pooled.released) return reader
    reader.close()
    return null
  })().catch((error: Error) => {
    console.warn(`The book ${bookUuid} can't be shown:`, error)
    const { foreground } = state().settings.colorTheme
    if (!pooled.released)
      showFailure(
        element,
        `This book can't be shown. ${error.message.replace(/^book_error_\w+: /, '')}`,
        foreground,
      )
    return null
  })
  return pooled
}

function close(pooled: PooledReader): void {
  if (prewarmed === pooled) prewarmed = undefined
  if (pooled.released) return
  pooled.released = true
  pooled.keys.end()
  void pooled.reader.then((reader) => {
    reader?.close()
    pooled.element.remove()
  })
}

/** Shows a book in a view's container. Uses a reader that was opened in advance, if there is one. */
export function holdReader(
  bookUuid: string,
  container: HTMLElement,
  { prewarm, events, state }: View,
): HeldReader {
  const ready = !prewarm && canMove && prewarmed?.bookUuid === bookUuid ? prewarmed : undefined
  const pooled = ready ?? open(bookUuid, container, state)
  if (ready) {
    prewarmed = undefined
    ;(container as HTMLElement & { moveBefore: typeof container.insertBefore }).moveBefore(
      ready.element,
      null,
    )
  }
  if (prewarm) {
    if (prewarmed) close(prewarmed)
    prewarmed = pooled
  } else pooled.events = events
  async function takeOver(reader: Reader | null) {
    if (!reader || pooled.released) return null
    const { settings, marks, menusUp, locator } = state()
    reader.setMenusUp(menusUp)
    await reader.setSettings(settings)
    reader.setMarks(marks)
    if (locator) await reader.show(locator)
    // Not earlier: it can have been opened at another place
    reader.reportAgain()
    return reader
  }
  // The view waits for that, because a page that it turned before would be turned back
  const taken = ready ? pooled.reader.then(takeOver) : pooled.reader

  const rewrites = onNativeEvent('chapterRewritten', (chapter) => {
    if (chapter.bookUuid === bookUuid)
      void pooled.reader.then((reader) => reader?.reload(chapter.href, chapter.newFiles))
  })

  // The hidden view stays mounted after another one has taken over its reader. Its later requests are outdated
  const isTakenOver = () => prewarm && pooled.events !== null
  // It has laid out the earlier files, such as a serial without its newest chapters
  const closings = onNativeEvent('publicationClosed', (closed) => {
    if (prewarm && closed.bookUuid === bookUuid && !isTakenOver()) close(pooled)
  })

  return {
    with: (use) =>
      void taken.then((reader) => {
        if (reader && !pooled.released && !isTakenOver()) use(reader)
      }),
    release() {
      rewrites.remove()
      closings.remove()
      if (!isTakenOver()) close(pooled)
    },
  }
}
