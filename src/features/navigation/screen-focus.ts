import { useNavigationContainerRef } from 'expo-router'
import { useEffect } from 'react'
import { DRAWN_BY_BROWSER } from '#app/platform/system.ts'
import { returnFocusToBusyControls } from './busy-focus.ts'
import { resetNavigationGuard } from './navigation-guard.ts'

const canFocus = (element: HTMLElement | undefined) => element?.isConnected && !element.closest('[inert]')

/**
 * Moves the focus to where it was when the screen was left, or to the title of a new screen. Does nothing if something
 * has the focus already.
 */
function restoreFocus(before: HTMLElement | undefined) {
  const { activeElement, body } = document
  if (activeElement !== body && canFocus(activeElement as HTMLElement)) return
  const title = document.querySelector<HTMLElement>('h1:not([inert] *, [aria-hidden=true])')
  if (title) title.tabIndex = -1
  const next = canFocus(before) ? before : title
  next?.focus({ preventScroll: true })
}

/** Restores the focus when a screen comes to the front again, for keyboards and screen readers. */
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
      // After a closing sheet has released the focus
      if (DRAWN_BY_BROWSER) setTimeout(() => restoreFocus(before?.deref()))
    }
    seen.set(shown, undefined)
    const stop = container.addListener('state', follow)
    if (!DRAWN_BY_BROWSER) return stop
    document.addEventListener('focusin', note)
    const stopReturning = returnFocusToBusyControls()
    return () => {
      stopReturning()
      document.removeEventListener('focusin', note)
      stop()
    }
  }, [container])
}
