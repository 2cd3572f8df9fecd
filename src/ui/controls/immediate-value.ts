import { useLayoutEffect, useRef, useState } from 'react'

/**
 * Shows a change at once, before the stored value has caught up. The caller's value wins as soon as
 * it changes, and again when its handler fails or resolves to false, as after a declined confirmation.
 * Reporting a failure is the caller's business.
 */
export function useImmediateValue<T>(current: T, onChange?: (next: T) => unknown) {
  const [shown, setShown] = useState(current)
  const [known, setKnown] = useState(current)
  if (!Object.is(known, current)) {
    setKnown(current)
    setShown(current)
  }
  const latest = useRef(current)
  useLayoutEffect(() => {
    latest.current = current
  }, [current])
  const set = (next: T) => {
    setShown(next)
    const done = onChange?.(next)
    const revert = () => setShown(latest.current)
    if (done instanceof Promise) done.then((accepted) => accepted === false && revert(), revert)
  }
  return [shown, set] as const
}
