import type { MouseEvent } from 'react'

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

/** Props of a control that does something at a right click or the menu key. */
export const onRightClickOrMenuKey = (act: (event: MouseEvent) => void) => ({
  onContextMenu(event: MouseEvent) {
    event.preventDefault()
    act(event)
  },
})
