import { useLayoutEffect, type RefObject } from 'react'

/**
 * Leaves the page behind a dialog within reach: its taps and its focus. React Native's `Modal` always keeps
 * both to itself, and taking the sheet out of it would lose what it shows.
 */
export function usePageBehind(dialog: RefObject<HTMLElement | null>, reachable: boolean) {
  useLayoutEffect(() => {
    const element = dialog.current
    if (!element || !reachable) return
    const layers = [element.firstElementChild as HTMLElement]
    for (let layer = element; layer !== document.body; layer = layer.parentElement!) layers.push(layer)
    for (const layer of layers) layer.style.pointerEvents = 'none'
    element.setAttribute('aria-modal', 'false')
    // The dialog's own listener stands on the document and would take the focus back
    const leaveFocus = (event: Event) => {
      if (!element.contains(event.target as Node)) event.stopPropagation()
    }
    window.addEventListener('focus', leaveFocus, true)
    return () => {
      for (const layer of layers) layer.style.pointerEvents = ''
      element.setAttribute('aria-modal', 'true')
      window.removeEventListener('focus', leaveFocus, true)
    }
  }, [dialog, reachable])
}
