import { failedPane } from './failed-pane.ts'
import type { LayoutSettings, Pane } from './pane.ts'
import type { Section } from './sections.ts'

type Needs = {
  /** The element that contains the panes, one above another. */
  stage: HTMLElement
  open: (section: Section, container: HTMLElement) => Promise<Pane>
  layoutSettings: () => LayoutSettings
  bytesOf: (section: Section) => number
  /** Returns the margins above and below the text. */
  margins: (section: Section) => { top: number; bottom: number }
  textColor: () => string
  /** Called with each new pane before it is shown. */
  onOpened: (pane: Pane) => void
}

/** Returns how long a chapter may take to open. */
const timeLimit = (bytes: number) => 20_000 + bytes / 50

const withinTime = async <T>(work: Promise<T>, limitMs: number, late: (result: T) => void): Promise<T> => {
  let timer: ReturnType<typeof setTimeout>
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => {
      void work.then(late, () => {})
      reject(new Error('It takes too long to open.'))
    }, limitMs)
  })
  return Promise.race([work, limit]).finally(() => clearTimeout(timer))
}

/** The open panes of a book: at most one for each section. */
export function createPanes({ stage, open, layoutSettings, bytesOf, margins, textColor, onOpened }: Needs) {
  const panes = new Map<Section, Pane>()
  const opening = new Map<Section, Promise<Pane>>()
  let layoutChanges = 0
  let closed = false

  function applyMargins(element: HTMLElement, section: Section) {
    const { top, bottom } = margins(section)
    element.style.top = `${top}px`
    element.style.bottom = `${bottom}px`
  }
  async function openPane(section: Section): Promise<Pane> {
    const element = document.createElement('div')
    element.style.cssText = 'position:absolute;left:0;right:0;visibility:hidden'
    applyMargins(element, section)
    stage.append(element)
    const changesBefore = layoutChanges
    const pane = await withinTime(open(section, element), timeLimit(bytesOf(section)), (late) =>
      late.close(),
    ).catch((error: Error) => {
      if (!closed && stage.isConnected) console.warn(`A chapter can't be shown: ${error.message}`)
      return failedPane(section, element, error, textColor())
    })
    opening.delete(section)
    if (closed) pane.close()
    else {
      panes.set(section, pane)
      onOpened(pane)
      if (changesBefore !== layoutChanges) {
        applyMargins(element, section)
        pane.relayout(layoutSettings(), { keepsPlace: false })
      }
    }
    return pane
  }
  function close(pane: Pane) {
    panes.delete(pane.section)
    pane.close()
  }

  return {
    all: () => [...panes.values()],
    /** Returns the section's pane, if it is open. */
    find: (section: Section | undefined) => section && panes.get(section),
    /** Opens the section's pane, unless it is open. A section that fails to open gets a page that says so. */
    async open(section: Section): Promise<Pane> {
      for (;;) {
        const pending = opening.get(section) ?? panes.get(section) ?? openPane(section)
        if (pending instanceof Promise) opening.set(section, pending)
        const pane = await pending
        // It may have been closed while it opened
        if (closed || panes.get(section) === pane) return pane
      }
    },
    /** Removes the section's pane, which the caller must close. The next `open` opens it again. */
    async detach(section: Section): Promise<Pane | undefined> {
      await opening.get(section)
      const pane = panes.get(section)
      panes.delete(section)
      return pane
    },
    /** Hides all panes but the current one, and closes those that aren't among `kept`. */
    closeOthers(current: Pane, kept: (Section | undefined)[]) {
      for (const pane of panes.values()) {
        if (pane === current) continue
        pane.element.style.visibility = 'hidden'
        pane.element.inert = true
        if (!kept.includes(pane.section)) close(pane)
      }
    },
    /** Updates the margins of fixed pages, which keep their own layout. */
    updateMargins() {
      for (const { element, section } of panes.values()) applyMargins(element, section)
    },
    /** Lays out the current pane again, and closes the others, which are opened again when they are needed. */
    relayout(current: Pane, options: { keepsPlace: boolean }) {
      layoutChanges++
      for (const pane of panes.values()) if (pane !== current) close(pane)
      applyMargins(current.element, current.section)
      current.relayout(layoutSettings(), options)
    },
    closeAll() {
      closed = true
      for (const pane of panes.values()) close(pane)
    },
  }
}
