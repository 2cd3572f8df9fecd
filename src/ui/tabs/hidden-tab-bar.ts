import { useFocusEffect } from 'expo-router'
import { useCallback } from 'react'
import { IS_ANDROID } from '#app/platform/system.ts'
import { sharedValue } from '#app/ui/hooks/shared-value.ts'

let holds = 0
const hidden = sharedValue(false)

/** Hides the tab bar until the returned function is called. It is visible again after all callers have done so. */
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
export const useTabBarHidden = hidden.useValue

/** Hides the tab bar while a screen needs its place. */
export function useHideTabBar(hide: boolean) {
  // Only while the screen is in front, because the screens of other tabs stay mounted
  useFocusEffect(useCallback(() => (hide ? holdTabBarHidden() : undefined), [hide]))
}

/** Gives the tab bar's place to the actions on selected items. On Android both are visible. */
export const useHideTabBarForSelection = (selecting: boolean) => useHideTabBar(selecting && !IS_ANDROID)
