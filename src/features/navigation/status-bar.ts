import { useEffect, useId } from 'react'
import { sharedValue } from '#app/ui/hooks/shared-value.ts'

const wishes = new Map<string, boolean>()
const hidden = sharedValue(false)
const recompute = () => hidden.set([...wishes.values()].includes(true))

/** Sets whether a component wants the status bar hidden. It is hidden while at least one does. */
function setStatusBarWish(key: string, hide: boolean): void {
  wishes.set(key, hide)
  recompute()
}
function clearStatusBarWish(key: string): void {
  if (wishes.delete(key)) recompute()
}
export const useVoduroWantsStatusBarHidden = (): boolean => hidden.useValue()

/** Hides the status bar while the component is mounted, if `hide` is true. */
export function useVoduroStatusBarHidden(hide: boolean): void {
  const key = useId()
  useEffect(() => setStatusBarWish(key, hide), [key, hide])
  useEffect(() => () => clearStatusBarWish(key), [key])
}
