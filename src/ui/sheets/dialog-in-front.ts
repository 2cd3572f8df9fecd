const dialogs = () => [...document.querySelectorAll<HTMLElement>('[aria-modal]')]

/**
 * Returns the newest dialog that covers the page, if any. A closing dialog doesn't count, nor one beside which the page
 * can be used.
 */
export const dialogInFront = () =>
  dialogs().findLast((dialog) => dialog.getAttribute('aria-modal') === 'true')

const CONTROLS = '[tabindex="0"], input'
/**
 * Returns whether the element only surrounds controls: a scroll view, or an element that handles presses beside a
 * control, can get the focus too.
 */
const isFrame = (element: HTMLElement) =>
  element.getAttribute('tabindex') !== '0' &&
  !element.hasAttribute('role') &&
  element.querySelector(CONTROLS) !== null

let lastInside: HTMLElement | undefined

/**
 * Keeps the focus in the front dialog. Each of React Native's dialogs takes back any focus that leaves it, so two of
 * them would compete: the focus would move within the newer one, and Enter would press another button.
 */
function guard(event: FocusEvent) {
  const { target } = event
  if (!(target instanceof HTMLElement) || !dialogs().length) return
  const front = dialogInFront()
  // The layer of the dialog also contains elements at which the Tab key leaves it
  if (front?.closest('body > *')!.contains(target)) {
    // When the first or last control is searched, elements that only surround controls must be skipped
    if (isFrame(target)) {
      target.blur()
      // Firefox lets the Tab key stop at what scrolls: it goes on to what is inside, and later skips it
      if (target.hasAttribute('tabindex')) return
      target.tabIndex = -1
      return target.querySelector<HTMLElement>(CONTROLS)?.focus()
    }
    if (front.contains(target)) lastInside = target
    // Not open yet, but the older dialogs must not react to it
    if (front.getAttribute('role') !== 'dialog') event.stopPropagation()
  } else if (!front) event.stopPropagation()
  else if (front.contains(lastInside ?? null)) {
    event.stopPropagation()
    lastInside!.focus({ preventScroll: true })
  }
}

let isForWord = false
/** While a Japanese, Chinese or Korean word is typed, Escape takes back its letters. Dialogs would close on its release. */
function keepFromDialogs(event: KeyboardEvent) {
  if (event.type === 'keydown') isForWord = event.isComposing
  if (isForWord && event.key === 'Escape') event.stopImmediatePropagation()
}

/** Can be called several times, but each listener is added only once. */
export function guardDialogInFront() {
  window.addEventListener('focus', guard, true)
  window.addEventListener('keydown', keepFromDialogs, true)
  window.addEventListener('keyup', keepFromDialogs, true)
}
