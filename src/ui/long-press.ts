/**
 * Call this when a long press is detected. If the finger is lifted before the browser's own, longer delay has passed,
 * the browser sends a click, which would hit what the long press has opened.
 */
export function ignoreRelease() {
  const listening = new AbortController()
  const options = { capture: true, passive: false, signal: listening.signal }
  window.addEventListener('touchend', (event) => event.cancelable && event.preventDefault(), options)
  window.addEventListener('pointerdown', () => listening.abort(), options)
}
