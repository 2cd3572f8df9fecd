import { failedPane } from './failed-pane.ts'
import type { Pane, Setting } from './pane.ts'
import type { Stretch } from './spreads.ts'

type Needs = {
  /** Where the panes lie, one upon the other. */
  stage: HTMLElement
  open: (stretch: Stretch, container: HTMLElement) => Promise<Pane>
  setting: () => Setting
  bytesOf: (stretch: Stretch) => number
  /** What stays free above and below the text. */
  margins: (stretch: Stretch) => { top: number; bottom: number }
  textColor: () => string
  /** Before anybody sees the pane. */
  opened: (pane: Pane) => void
}

/** A chapter that takes longer isn't coming; long ones take their time. */
const timeLimit = (bytes: number) => 20_000 + bytes / 50

const withinTime = async <T>(work: Promise<T>, most: number, late: (result: T) => void): Promise<T> => {
  let timer: ReturnType<typeof setTimeout>
  const limit = new Promise<never>((_, fail) => {
    timer = setTimeout(() => {
      void work.then(late, () => {})
      fail(new Error('It takes too long to open.'))
    }, most)
  })
  return Promise.race([work, limit]).finally(() => clearTimeout(timer))
}

/** Opens the panes of a book, each once, and holds them for as long as they are of use. */
export function paneKeeper({ stage, open, setting, bytesOf, margins, textColor, opened }: Needs) {
  const panes = new Map<Stretch, Pane>()
  const opening = new Map<Stretch, Promise<Pane>>()
  /** Counts how often the layout changed. */
  let layout = 0
  let closed = false

  function place(element: HTMLElement, stretch: Stretch) {
    const { top, bottom } = margins(stretch)
    element.style.top = `${top}px`
    element.style.bottom = `${bottom}px`
  }
  async function make(stretch: Stretch): Promise<Pane> {
    const element = document.createElement('div')
    element.style.cssText = 'position:absolute;left:0;right:0;visibility:hidden;will-change:transform'
    place(element, stretch)
    stage.append(element)
    const madeFor = layout
    const pane = await withinTime(open(stretch, element), timeLimit(bytesOf(stretch)), (late) =>
      late.close(),
    ).catch((error: Error) => {
      if (!closed && stage.isConnected) console.warn(`A chapter can't be shown: ${error.message}`)
      return failedPane(stretch, element, error, textColor())
    })
    opening.delete(stretch)
    if (closed) pane.close()
    else {
      panes.set(stretch, pane)
      opened(pane)
      if (madeFor !== layout) {
        place(element, stretch)
        pane.restyle(setting())
      }
    }
    return pane
  }
  function drop(pane: Pane) {
    panes.delete(pane.stretch)
    pane.close()
  }

  return {
    all: () => [...panes.values()],
    ready: (stretch: Stretch | undefined) => stretch && panes.get(stretch),
    /** The pane of a stretch, once it can be shown. What fails to open becomes a page that says so. */
    async prepare(stretch: Stretch): Promise<Pane> {
      for (;;) {
        const work = opening.get(stretch) ?? panes.get(stretch) ?? make(stretch)
        if (work instanceof Promise) opening.set(stretch, work)
        const pane = await work
        // it may have been dropped since
        if (closed || panes.get(stretch) === pane) return pane
      }
    },
    /** The stretch is opened anew when next asked for. Returns its old pane, which the caller closes. */
    async forget(stretch: Stretch): Promise<Pane | undefined> {
      await opening.get(stretch)
      const pane = panes.get(stretch)
      panes.delete(stretch)
      return pane
    },
    /** What isn't read stands unseen, and goes unless its turn may come soon. */
    tidy(current: Pane, soon: (Stretch | undefined)[]) {
      for (const pane of panes.values()) {
        if (pane === current) continue
        pane.element.style.visibility = 'hidden'
        pane.element.inert = true
        if (!soon.includes(pane.stretch)) drop(pane)
      }
    },
    /** After the margins of pages that keep their own layout have changed. */
    placeAgain() {
      for (const { element, stretch } of panes.values()) place(element, stretch)
    },
    /** Lays out anew what is read. The others are made again when their turn comes near. */
    layOutAgain(current: Pane) {
      layout++
      for (const pane of panes.values()) if (pane !== current) drop(pane)
      place(current.element, current.stretch)
      current.restyle(setting())
    },
    close() {
      closed = true
      for (const pane of panes.values()) drop(pane)
    },
  }
}
