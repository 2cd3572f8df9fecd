import { useNavigationContainerRef } from 'expo-router'
import { useEffect } from 'react'
import { DRAWN_BY_BROWSER } from '#app/platform/system.ts'
import { keepFocus, returnFocus } from '#app/ui/accessibility/focus.ts'
import { pressControlsByKey } from '#app/ui/controls/key-presses.ts'
import { resetNavigationGuard } from './navigation-guard.ts'

/**
 * For keyboards and screen readers: moves the focus to the title of a new screen, or back to where it was when the
 * screen was left.
 */
export function useScreenFocus(): void {
  const container = useNavigationContainerRef()
  useEffect(() => {
    const seen = new Map<string, WeakRef<HTMLElement> | undefined>()
    const screen = () => (container.getCurrentRoute() as { key: string } | undefined)?.key ?? ''
    let shown = screen()
    const note = ({ target }: FocusEvent) => void seen.set(shown, new WeakRef(target as HTMLElement))
    const follow = () => {
      if (screen() === shown) return
      shown = screen()
      // The links on this screen may be opened again
      if (seen.has(shown)) resetNavigationGuard()
      const before = seen.get(shown)
      seen.set(shown, before)
      if (DRAWN_BY_BROWSER) returnFocus(before?.deref())
    }
    seen.set(shown, undefined)
    const stop = container.addListener('state', follow)
    if (!DRAWN_BY_BROWSER) return stop
    document.addEventListener('focusin', note)
    const stopKeeping = keepFocus()
    const stopPressing = pressControlsByKey()
    return () => {
      stopKeeping()
      stopPressing()
      document.removeEventListener('focusin', note)
      stop()
    }
  }, [container])
}
