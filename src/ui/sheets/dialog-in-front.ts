const dialogs = () => [...document.querySelectorAll<HTMLElement>('[aria-modal]')]

/** The newest dialog that covers the page, if any. One that is closing, or leaves the page within reach, does not. */
export const dialogInFront = () =>
  dialogs().findLast((dialog) => dialog.getAttribute('aria-modal') === 'true')

/** What scrolls, or takes the presses beside a control, can have the focus too. */
const isFrame = (element: HTMLElement) =>
  element.getAttribute('tabindex') !== '0' &&
  !element.hasAttribute('role') &&
  element.querySelector('[tabindex="0"], input') !== null

let lastInside: HTMLElement | undefined

/**
 * Each of React Native's dialogs takes back every focus that leaves it. Where one opens over another, or while it
 * closes, they would fight: the reader's place in the newer one is lost, and Enter presses another button.
 */
function guard(event: FocusEvent) {
  const { target } = event
  if (!(target instanceof HTMLElement) || !dialogs().length) return
  const front = dialogInFront()
  // Beside the dialog itself its layer holds the places by which the Tab key leaves it
  if (front?.closest('body > *')!.contains(target)) {
    // A search for the first or last control must look inside what only frames them
    if (isFrame(target)) return target.blur()
    if (front.contains(target)) lastInside = target
    // Not ready yet: others would hear of it in its place
    if (front.getAttribute('role') !== 'dialog') event.stopPropagation()
  } else if (!front) event.stopPropagation()
  else if (front.contains(lastInside ?? null)) {
    event.stopPropagation()
    lastInside!.focus({ preventScroll: true })
  }
}

/** Once for the whole page, however often it is asked for. */
export const guardFocusInFront = () => window.addEventListener('focus', guard, true)
