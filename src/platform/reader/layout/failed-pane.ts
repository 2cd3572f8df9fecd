import { showFailure } from '#app/platform/reader/failure-message.ts'
import type { Pane } from './pane.ts'
import type { Section } from './sections.ts'

/** Replaces a chapter that couldn't be opened, so that the user can continue after it. */
export function failedPane(section: Section, element: HTMLElement, error: Error, color: string): Pane {
  showFailure(
    element,
    `This chapter can't be shown. ${error.message.replace(/^book_error_\w+: /, '')}`,
    color,
  )
  return {
    section,
    element,
    documents: [],
    turn: () => false,
    canTurn: () => false,
    scroller: null,
    goTo() {},
    documentAtPlace: () => undefined,
    pageStart: () => 0,
    isShown: () => false,
    shift: null,
    relayout() {},
    close: () => element.remove(),
  }
}
