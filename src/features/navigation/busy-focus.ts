import { dialogInFront } from '#app/ui/sheets/dialog-in-front.ts'

/**
 * Browsers take the focus from a control that is disabled while it works. This gives it back when the control is
 * enabled again and the dialogs that it opened have closed, unless something else has the focus by then.
 */
export function returnFocusToBusyControls(): () => void {
  let busy: HTMLElement | undefined
  const giveBack = () => {
    const isFree = document.activeElement === document.body && !dialogInFront()
    if (isFree && busy?.isConnected && !busy.matches(':disabled')) busy.focus({ preventScroll: true })
  }
  const enabling = new MutationObserver(giveBack)
  const onFocusOut = ({ target }: FocusEvent) => {
    const left = target as HTMLElement
    // Delayed, because a dialog keeps the focus until it is removed
    if (!left.matches(':disabled')) return void setTimeout(giveBack)
    busy = left
    enabling.disconnect()
    enabling.observe(left, { attributeFilter: ['disabled'] })
  }
  const onFocusIn = ({ target }: FocusEvent) => {
    if (!(target as HTMLElement).closest('[aria-modal]')) busy = undefined
  }
  document.addEventListener('focusout', onFocusOut)
  document.addEventListener('focusin', onFocusIn)
  return () => {
    enabling.disconnect()
    document.removeEventListener('focusout', onFocusOut)
    document.removeEventListener('focusin', onFocusIn)
  }
}
