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
        const scroller = scrollerOf(element)
        const { top, bottom } = element.getBoundingClientRect()
        const covered = bottom + GAP - bar.current.getBoundingClientRect().top
        // In a low window, a tall control must not go under the header instead
        if (scroller && covered > 0)
          scroller.scrollBy(0, Math.min(covered, top - scroller.getBoundingClientRect().top))
      })
    }
    window.addEventListener('focusin', reveal, { signal: listening.signal })
    return () => listening.abort()
  }, [bar])
}
