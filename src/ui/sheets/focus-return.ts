import { useEffect, useLayoutEffect, useState } from 'react'
import { dialogInFront, guardFocusInFront } from './dialog-in-front.ts'

/** What had the focus before a layer opened. It may stand in the layer below, which can be gone by then. */
type Place = { element?: Element | null; below?: Place; isLeft?: boolean }
let newest: Place | undefined

function giveBack(place: Place) {
  const front = dialogInFront()
  const { activeElement, body } = document
  // The reader has gone on meanwhile
  if (!front && activeElement !== body) return
  for (let at: Place | undefined = place; at; at = at.below) {
    if (at.element === body || !at.element?.isConnected || (front && !front.contains(at.element))) continue
    return (at.element as HTMLElement).focus({ preventScroll: true })
  }
}

/** Gives the focus back to what had it before this appeared. */
export function useFocusReturn() {
  const [place] = useState<Place>(() => ({ element: globalThis.document?.activeElement, below: newest }))
  useLayoutEffect(guardFocusInFront, [])
  useEffect(() => {
    newest = place
    return () => {
      place.isLeft = true
      while (newest?.isLeft) newest = newest.below
      // A moment later, as a dialog holds on to the focus until it is gone
      setTimeout(() => giveBack(place))
    }
  }, [place])
}
