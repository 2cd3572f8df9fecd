import { useEffect, useId } from 'react'
import { sharedValue } from '#app/ui/shared-value.ts'

const wishes = new Map<string, boolean>()
const hidden = sharedValue(false)
const recompute = () => hidden.set([...wishes.values()].includes(true))

/** One wish to hide the bar is enough, whatever others say. */
export function setStatusBarWish(key: string, hide: boolean): void {
  wishes.set(key, hide)
  recompute()
}
export function clearStatusBarWish(key: string): void {
  if (wishes.delete(key)) recompute()
}
export const useVoduroWantsStatusBarHidden = (): boolean => hidden.use()

/** The wish of a component, for as long as it is there. */
export function useVoduroStatusBarHidden(hide: boolean): void {
  const key = useId()
  useEffect(() => setStatusBarWish(key, hide), [key, hide])
  useEffect(() => () => clearStatusBarWish(key), [key])
}
