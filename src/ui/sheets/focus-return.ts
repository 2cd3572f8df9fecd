import { useEffect, useLayoutEffect, useState } from 'react'
import { dialogInFront, guardFocusInFront } from './dialog-in-front.ts'

/** The element that had the focus before a layer opened. It may be in the layer below, which may be closed by then. */
type Place = { element?: Element | null; below?: Place; isLeft?: boolean }
let newest: Place | undefined

function restoreFocus(place: Place) {
  const front = dialogInFront()
  const { activeElement, body } = document
  // The user has focused something else meanwhile
  if (!front && activeElement !== body) return
  for (let at: Place | undefined = place; at; at = at.below) {
    if (at.element === body || !at.element?.isConnected || (front && !front.contains(at.element))) continue
    return (at.element as HTMLElement).focus({ preventScroll: true })
  }
}

/** Returns the focus to its previous element when this component is unmounted. */
export function useFocusReturn() {
  const [place] = useState<Place>(() => ({ element: globalThis.document?.activeElement, below: newest }))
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
