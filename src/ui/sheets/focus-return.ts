import { useEffect, useLayoutEffect, useState } from 'react'
import { returnFocus } from '#app/ui/accessibility/focus.ts'
import { dialogInFront, guardDialogInFront } from './dialog-in-front.ts'

/** The element that had the focus before a layer opened. It may be in the layer below, which may be closed by then. */
type FocusHolder = { element?: Element | null; below?: FocusHolder; isLeft?: boolean; isPassed?: boolean }
let newest: FocusHolder | undefined
/** That of a layer which has just closed, until the focus is back there. */
let closing: FocusHolder | undefined

/**
 * Called in a layer that has led the user to another place on the page: once the layer is closed, the focus goes there,
 * and not back to the button that opened the layer.
 */
export function focusPageNext(): void {
  if (newest) newest.isPassed = true
}

function restoreFocus(place: FocusHolder) {
  const front = dialogInFront()
  const { activeElement, body } = document
  // React Native may have returned the focus already
  if (place.isPassed && activeElement === place.element) (activeElement as HTMLElement).blur()
  // The user has focused something else
  if (!front && document.activeElement !== body) return
  if (place.isPassed) return returnFocus()
  for (let at: FocusHolder | undefined = place; at; at = at.below) {
    if (at.element === body || !at.element?.isConnected || (front && !front.contains(at.element))) continue
    return (at.element as HTMLElement).focus({ preventScroll: true })
  }
  if (place.element && place.element !== body) returnFocus(place.element)
}

/** Returns the focus to its previous element when this component is unmounted. */
export function useFocusReturn() {
  const [place] = useState<FocusHolder>(() => {
    const element = globalThis.document?.activeElement
    // The answer to one question can lead to the next, while nothing has the focus
    return closing && element === document.body ? { ...closing, isLeft: false } : { element, below: newest }
  })
  useLayoutEffect(guardDialogInFront, [])
  useEffect(() => {
    newest = place
    return () => {
      place.isLeft = true
      while (newest?.isLeft) newest = newest.below
      closing = place
      // Delayed, because a dialog keeps the focus until it is removed
      setTimeout(() => {
        if (closing === place) closing = undefined
        restoreFocus(place)
      })
    }
  }, [place])
}
