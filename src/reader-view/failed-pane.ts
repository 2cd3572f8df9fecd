import type { Pane } from './pane.ts'
import type { Stretch } from './stretches.ts'

/** A page in place of a chapter that couldn't be opened: the book goes on behind it. */
export function failedPane(stretch: Stretch, element: HTMLElement, error: Error, color: string): Pane {
  const message = document.createElement('p')
  message.role = 'alert'
  message.textContent = `This chapter can't be shown. ${error.message}`
  message.style.cssText = `margin:20% auto;max-width:24em;padding:1em;text-align:center;font:16px/1.5 'Source Sans 3',sans-serif;color:${color}`
  element.replaceChildren(message)
  return {
    stretch,
    element,
    documents: [],
    turn: () => false,
    canTurn: () => false,
    goTo() {},
    settle: () => 0,
    isSettled: () => true,
    shows: () => false,
    shift: null,
    restyle() {},
    close: () => element.remove(),
  }
}
