import { useEffect, useEffectEvent, useLayoutEffect, type RefObject } from 'react'
import { dialogInFront } from './dialog-in-front.ts'

/**
 * Lets the user press and focus the page behind a dialog. React Native's `Modal` always prevents both, and moving the
 * sheet out of it would reset its content. For the same reason, a sheet whose screen is covered by another one is only
 * hidden: it may contain text that isn't saved.
 */
export function usePageBehind(dialog: RefObject<HTMLElement | null>, reachable: boolean, covered: boolean) {
  useLayoutEffect(() => {
    const element = dialog.current
    if (!element || !(reachable || covered)) return
    const layers = [element.firstElementChild as HTMLElement]
    for (let layer = element; layer !== document.body; layer = layer.parentElement!) layers.push(layer)
    for (const layer of layers) layer.style.pointerEvents = 'none'
    const whole = layers.at(-1)!
    if (covered) whole.style.display = 'none'
    element.setAttribute('aria-modal', 'false')
    return () => {
      whole.style.display = ''
      for (const layer of layers) layer.style.pointerEvents = ''
      element.setAttribute('aria-modal', 'true')
    }
  }, [dialog, reachable, covered])
}

/**
 * For a sheet beside which the page can be used: Escape closes the sheet first, and leaves the page only when pressed
 * again.
 */
export function useEscapeBeforePage(close: () => void, enabled: boolean) {
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented || dialogInFront()) return
    event.preventDefault()
    close()
  })
  useEffect(() => {
    if (!enabled) return
    const listening = new AbortController()
    window.addEventListener('keydown', (event) => onKey(event), { capture: true, signal: listening.signal })
    return () => listening.abort()
  }, [enabled])
}
