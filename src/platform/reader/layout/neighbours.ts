import type { Pane } from './pane.ts'
import type { createPanes } from './panes.ts'
import { nextSection, type Section } from './sections.ts'

type Step = 1 | -1
type Options = {
  panes: ReturnType<typeof createPanes>
  sections: () => Section[]
  current: () => Pane | undefined
  bytesOf: (section: Section) => number
  /** Returns whether a page is being turned. Then the panes beside it must not change their pages. */
  isBetweenPages: () => boolean
}

/** In bytes. Larger neighbours of the current section are opened only when the user turns to them. */
const LARGEST_OPENED_AHEAD = 500_000
const OPEN_AHEAD_DELAY_MS = 80

/** The sections before and after the current one. They are opened in advance, so that turning pages never has to wait. */
export function createNeighbours({ panes, sections, current, bytesOf, isBetweenPages }: Options) {
  let timer: ReturnType<typeof setTimeout>
  let closed = false

  function sectionAt(step: Step): Section | undefined {
    const pane = current()
    const index = pane ? sections().indexOf(pane.section) : -1
    return sections()[nextSection(sections(), index, step) ?? -1]
  }
  /** Shows the page that follows the current section in this direction. */
  const showEdge = (pane: Pane, step: Step) => pane.goTo(step > 0 ? 0 : Infinity)
  async function openAhead(section: Section, step: Step) {
    const from = current()
    const pane = await panes.open(section)
    if (current() === from && !isBetweenPages()) showEdge(pane, step)
  }

  return {
    exists: (step: Step) => sectionAt(step) !== undefined,
    /** Returns the neighbour's pane, if it is open. */
    find: (step: Step) => panes.find(sectionAt(step)),
    /** Starts to open the neighbour. Returns false at the end of the book. */
    startToOpen(step: Step): boolean {
      const section = sectionAt(step)
      if (section) void openAhead(section, step)
      return section !== undefined
    },
    /** Opens the neighbour at the page that follows the current section. Resolves to null at the end of the book. */
    async open(step: Step): Promise<Pane | null> {
      const section = sectionAt(step)
      if (!section) return null
      const pane = await panes.open(section)
      showEdge(pane, step)
      return pane
    },
    openBothSoon() {
      clearTimeout(timer)
      timer = setTimeout(async () => {
        const from = current()
        for (const step of [1, -1] as const) {
          const section = sectionAt(step)
          if (!section || closed || current() !== from) continue
          if (bytesOf(section) > LARGEST_OPENED_AHEAD && !section.fixed) continue
          await openAhead(section, step)
        }
      }, OPEN_AHEAD_DELAY_MS)
    },
    /** Closes the panes of all other sections. */
    closeOthers() {
      const pane = current()
      if (pane) panes.closeOthers(pane, [sectionAt(1), sectionAt(-1)])
    },
    close() {
      closed = true
      clearTimeout(timer)
    },
  }
}
