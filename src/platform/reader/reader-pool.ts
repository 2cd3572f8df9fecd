import { onNativeEvent } from '#app/platform/bridge/native-events.ts'
import { publications } from '#app/platform/storage/publications.ts'
import { sayFailure } from './failure-message.ts'
import type { Reader, ReaderEvents, ReaderStart } from './reader.ts'
import { typefaceOf } from './document/typefaces.ts'

type Holding = {
  prewarm: boolean
  events: ReaderEvents
  /** What the view shows by the time that the book is ready. */
  start: () => ReaderStart
}
export type HeldReader = {
  /** Calls `use` once the book is laid out: never when it couldn't be opened, or was released before. */
  with: (use: (reader: Reader) => unknown) => void
  release: () => void
}
type Stage = {
  element: HTMLElement
  events: ReaderEvents | null
  reader: Promise<Reader | null>
  released: boolean
}

/** Books laid out ahead, waiting for the view that will show them. */
const warm = new Map<string, Stage>()

/** Moves a frame without loading it anew, where the browser can. */
const canMove = typeof Element !== 'undefined' && 'moveBefore' in Element.prototype

function open(bookUuid: string, container: HTMLElement, start: () => ReaderStart): Stage {
  const element = document.createElement('div')
  element.style.cssText = 'position:absolute;inset:0;overflow:hidden'
  container.append(element)
  const stage: Stage = { element, events: null, reader: Promise.resolve(null), released: false }
  // Listeners change with the view that shows the book
  const events = new Proxy({} as ReaderEvents, {
    get:
      (_, name: keyof ReaderEvents) =>
      (...given: unknown[]) =>
        (stage.events?.[name] as ((...given: unknown[]) => void) | undefined)?.(...given),
  })
  stage.reader = (async () => {
    // its letters come meanwhile
    const { fontFamily, customFonts } = start().settings
    void typefaceOf(fontFamily, customFonts)
    // the code for laying out is only fetched with the first book
    const [{ openReader }, book] = await Promise.all([
      import('./reader.ts'),
      publications.describePublication(bookUuid),
    ])
    if (stage.released) return null
    const reader = await openReader(element, book, start(), events)
    if (!stage.released) return reader
    reader.close()
    return null
  })().catch((error: Error) => {
    console.warn(`The book ${bookUuid} can't be shown:`, error)
    const { foreground } = start().settings.colorTheme
    if (!stage.released)
      sayFailure(
        element,
        `This book can't be shown. ${error.message.replace(/^book_error_\w+: /, '')}`,
        foreground,
      )
    return null
  })
  return stage
}

/** Gives a view its book, laid out ahead if there was time for it. */
export function holdReader(
  bookUuid: string,
  container: HTMLElement,
  { prewarm, events, start }: Holding,
): HeldReader {
  const ready = !prewarm && canMove ? warm.get(bookUuid) : undefined
  const stage = ready ?? open(bookUuid, container, start)
  if (ready) {
    warm.delete(bookUuid)
    ;(container as HTMLElement & { moveBefore: typeof container.insertBefore }).moveBefore(
      ready.element,
      null,
    )
  }
  if (prewarm) warm.set(bookUuid, stage)
  else stage.events = events
  if (ready)
    void stage.reader.then(async (reader) => {
      if (!reader || stage.released) return
      reader.reportAnew()
      const { settings, marks, menusUp, locator } = start()
      reader.cover(menusUp)
      await reader.set(settings)
      reader.mark(marks)
      if (locator) await reader.show(locator)
    })

  const rewrites = onNativeEvent('chapterRewritten', (chapter) => {
    if (chapter.bookUuid === bookUuid)
      void stage.reader.then((reader) => reader?.reload(chapter.href, chapter.newFiles))
  })

  // The hidden view stays mounted under the real one. Its stored place lags behind, and would undo a quick page turn
  const isTakenOver = () => prewarm && warm.get(bookUuid) !== stage

  return {
    with: (use) =>
      void stage.reader.then((reader) => {
        if (reader && !stage.released && !isTakenOver()) use(reader)
      }),
    release() {
      rewrites.remove()
      if (isTakenOver()) return
      warm.delete(bookUuid)
      stage.released = true
      void stage.reader.then((reader) => {
        reader?.close()
        stage.element.remove()
      })
    },
  }
}
