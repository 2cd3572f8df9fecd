import { useLayoutEffect, useState } from 'react'

/** Gives the focus back to what had it before this appeared. */
export function useFocusReturn() {
  const [before] = useState(() => globalThis.document?.activeElement)
  useLayoutEffect(() => () => (before as HTMLElement | null)?.focus?.({ preventScroll: true }), [before])
}
