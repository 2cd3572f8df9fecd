import { useFocusEffect } from 'expo-router'
import { useCallback } from 'react'
import { sharedValue } from '#app/ui/shared-value.ts'

let holds = 0
const hidden = sharedValue(false)

/** Hides the tab bar until the given function is called. It shows again once nobody holds it hidden. */
export function holdTabBarHidden() {
  let held = true
  hidden.set(++holds > 0)
  return () => {
    if (!held) return
    held = false
    hidden.set(--holds > 0)
  }
}
export const isTabBarHidden = hidden.read
export const useTabBarHidden = hidden.use

/** For a screen that needs the bar's place for a while, such as for the actions on what is selected. */
export function useHideTabBar(hide: boolean) {
  // Only in front: the screens of other tabs stay mounted
  useFocusEffect(useCallback(() => (hide ? holdTabBarHidden() : undefined), [hide]))
}
