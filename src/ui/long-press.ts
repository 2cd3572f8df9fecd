/**
 * Call this when a long press fires. A finger that lifts before the browser's own, longer hold has passed ends in a
 * click, which would land on whatever the long press has opened.
 */
export function ignoreRelease() {
  const listening = new AbortController()
  const options = { capture: true, passive: false, signal: listening.signal }
  window.addEventListener('touchend', (event) => event.cancelable && event.preventDefault(), options)
  window.addEventListener('pointerdown', () => listening.abort(), options)
}
