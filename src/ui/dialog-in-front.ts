const dialogs = () => [...(globalThis.document?.querySelectorAll<HTMLElement>('[aria-modal]') ?? [])]

/** The newest dialog that covers the page, if any. One that is closing, or leaves the page within reach, does not. */
export const dialogInFront = () =>
  dialogs().findLast((dialog) => dialog.getAttribute('aria-modal') === 'true')

let lastInside: HTMLElement | undefined

/**
 * Each of React Native's dialogs takes back every focus that leaves it. Where one opens over another, or while it
 * closes, they would fight: the reader's place in the newer one is lost, and Enter presses another button.
 */
function guardFront(event: FocusEvent) {
  const { target } = event
  if (!(target instanceof HTMLElement) || !dialogs().length) return
  const front = dialogInFront()
  // Beside the dialog itself its layer holds the places by which the Tab key leaves it
  if (front?.closest('body > *')!.contains(target)) {
    if (front.contains(target)) lastInside = target
    // Not ready yet: others would hear of it in its place
    if (front.getAttribute('role') !== 'dialog') event.stopPropagation()
  } else if (!front) event.stopPropagation()
  else if (front.contains(lastInside ?? null)) {
    event.stopPropagation()
    lastInside!.focus({ preventScroll: true })
  }
}
globalThis.window?.addEventListener('focus', guardFront, true)
