import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { TAB_NAVIGATOR_OFFSET } from '#app/ui/layout/layout-constants.ts'

/** In points. */
export const MINI_BAR_HEIGHT = 72

/** Returns the margins for short messages, above the tab bar and the mini player. */
export function useOverlayInsets() {
  const { bottom, left, right } = useSafeAreaInsets()
  return {
    bottom: bottom + TAB_NAVIGATOR_OFFSET + MINI_BAR_HEIGHT + 8,
    left: left + 16,
    right: right + 16,
  }
}
