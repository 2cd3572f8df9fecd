import { sayFailure } from '#app/platform/reader/failure-message.ts'
import type { Pane } from './pane.ts'
import type { Stretch } from './spreads.ts'

/** A page in place of a chapter that couldn't be opened: the book goes on behind it. */
export function failedPane(stretch: Stretch, element: HTMLElement, error: Error, color: string): Pane {
  sayFailure(element, `This chapter can't be shown. ${error.message.replace(/^book_error_\w+: /, '')}`, color)
  return {
    stretch,
    element,
    documents: [],
    turn: () => false,
    canTurn: () => false,
    scroller: null,
    goTo() {},
    settle: () => 0,
    shows: () => false,
    shift: null,
    restyle() {},
    close: () => element.remove(),
  }
}
