import { useSafeAreaInsets } from 'react-native-safe-area-context'
import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { duoVoduroChrome } from '#app/features/reader/chrome/chrome-rules.ts'
import { IS_IPHONE_DUO, duoCameraClearance, useDisplayFeatures } from '#app/ui/layout/display-features.ts'
import { useBookPageInsets } from '#app/ui/layout/layout.tsx'

export type ReaderFrame = ReturnType<typeof useReaderFrame>

const HEADER_HEIGHT = 44

/** The room around the page on this device. `dockedHeight` is null while no audio bar is docked. */
export function useReaderFrame(
  { typography, duoVoduroFullWidth }: GlobalPreferences,
  dockedHeight: number | null,
) {
  const insets = useSafeAreaInsets()
  const pageInsets = useBookPageInsets()
  const { hinge, regions, verticalBarEdge } = useDisplayFeatures()
  const barsAreVertical = verticalBarEdge !== 'none'
  const { fullWidth, sideRail } = duoVoduroChrome({
    isDuo: IS_IPHONE_DUO,
    hingeStatus: hinge?.status,
    barsAreVertical,
    fullWidthPreference: duoVoduroFullWidth,
  })
  const closedScreen = IS_IPHONE_DUO && hinge?.status === 'closed'
  const camera = regions.find(({ kind, isActive }) => kind === 'occlusion' && isActive)?.frame
  const clearance = duoCameraClearance({
    fullWidth,
    closedScreen,
    regions,
    textTop: Math.max(insets.top, 62),
  })
  const keepsSideInsets = barsAreVertical && !fullWidth
  return {
    insets,
    fullWidth,
    sideRail,
    closedScreen,
    cameraMiddle: camera && camera.y + camera.height / 2,
    headerBottom: insets.top + (sideRail ? 0 : HEADER_HEIGHT),
    padding: {
      paddingTop: typography.topMargin + clearance + pageInsets.top,
      paddingLeft: keepsSideInsets ? insets.left : 0,
      paddingRight: keepsSideInsets ? insets.right : 0,
      paddingBottom: typography.bottomMargin + (dockedHeight ?? pageInsets.bottom),
    },
  }
}
