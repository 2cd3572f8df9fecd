import { type RefObject, useEffect } from 'react'
import { IN_BROWSER } from '#app/platform/system.ts'
import { scrollerOf } from '#app/ui/lists/scroller.ts'

const GAP = 8

/** Scrolls a control that got the keyboard's focus out from under the floating bar. */
export function useFocusAboveBar(bar: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    if (!IN_BROWSER) return
    const listening = new AbortController()
    function reveal({ target }: FocusEvent) {
      const element = target as Element
      // After the browser itself has scrolled to the control
      requestAnimationFrame(() => {
        if (!bar.current || bar.current.contains(element) || !element.matches(':focus-visible')) return
        const { top, bottom } = element.getBoundingClientRect()
        const covered = bottom + GAP - bar.current.getBoundingClientRect().top
        if (covered > 0) scrollerOf(element)?.scrollBy(0, Math.min(covered, top))
      })
    }
    window.addEventListener('focusin', reveal, { signal: listening.signal })
    return () => listening.abort()
  }, [bar])
}
