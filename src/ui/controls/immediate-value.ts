import { useLayoutEffect, useRef, useState } from 'react'

/**
 * Returns a value that changes at once, before the stored one does. The caller's value is used again when it changes,
 * and when the handler fails or resolves to false, such as after a declined confirmation. The caller must report
 * failures.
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
