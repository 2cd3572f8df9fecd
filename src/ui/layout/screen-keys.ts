import { useEffect, useEffectEvent } from 'react'
import { dialogInFront } from '#app/ui/sheets/dialog-in-front.ts'
import { useIsFocused } from './focus-hooks.ts'

/** Returns whether the focused control uses the key itself. */
function isTaken({ key, target }: KeyboardEvent): boolean {
  if (!(target instanceof HTMLElement)) return false
  if (target.closest('input, textarea, [role=menu]')) return true
  return key === ' ' && target.closest('button, [role=button], [role=tab], [role=switch]') !== null
}

/** Sets keyboard shortcuts for the focused screen, by `KeyboardEvent.key`. Inactive while a dialog is open. */
export function useScreenKeys(shortcuts: Record<string, (() => void) | undefined>, enabled = true): void {
  const isFocused = useIsFocused()
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const run = shortcuts[event.key]
    if (!run || event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return
    if (dialogInFront() || isTaken(event)) return
    event.preventDefault()
    run()
  })
  useEffect(() => {
    if (!enabled || !isFocused) return undefined
    const listener = (event: KeyboardEvent) => onKeyDown(event)
    window.addEventListener('keydown', listener)
    return () => window.removeEventListener('keydown', listener)
  }, [enabled, isFocused])
}

/**
 * For a view whose controls get the focus by Tab but not by a click, which would take keys from the screen: after a click on
 * "Add bookmark", Space would remove the bookmark and not turn the page.
 */
export const noFocusByMouse: object = {
  onMouseDown(event: { preventDefault: () => void; currentTarget: Element }) {
    event.preventDefault()
    ;(event.currentTarget.ownerDocument.activeElement as HTMLElement | null)?.blur()
  },
}
