import { useEffect, useLayoutEffect, useState } from 'react'
import { returnFocus } from '#app/ui/focus.ts'
import { dialogInFront, guardFocusInFront } from './dialog-in-front.ts'

/** The element that had the focus before a layer opened. It may be in the layer below, which may be closed by then. */
type FocusHolder = { element?: Element | null; below?: FocusHolder; isLeft?: boolean }
let newest: FocusHolder | undefined

function restoreFocus(place: FocusHolder) {
  const front = dialogInFront()
  const { activeElement, body } = document
  // The user has focused something else
  if (!front && activeElement !== body) return
  for (let at: FocusHolder | undefined = place; at; at = at.below) {
    if (at.element === body || !at.element?.isConnected || (front && !front.contains(at.element))) continue
    return (at.element as HTMLElement).focus({ preventScroll: true })
  }
  if (place.element && place.element !== body) returnFocus(place.element)
}

/** Returns the focus to its previous element when this component is unmounted. */
export function useFocusReturn() {
  const [place] = useState<FocusHolder>(() => ({
    element: globalThis.document?.activeElement,
    below: newest,
  }))
  useLayoutEffect(guardFocusInFront, [])
  useEffect(() => {
    newest = place
    return () => {
      place.isLeft = true
      while (newest?.isLeft) newest = newest.below
      // Delayed, because a dialog keeps the focus until it is removed
      setTimeout(() => restoreFocus(place))
    }
  }, [place])
}
