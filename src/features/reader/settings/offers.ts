import { useWindowDimensions } from 'react-native'
import { IS_QA_BUILD } from '#app/core/build-flags.ts'
import { outerCoverModule } from '#app/platform/display/display.ts'
import { IS_ANDROID, IS_IPAD } from '#app/platform/system.ts'
import { IS_IPHONE_DUO } from '#app/ui/layout/display-features.ts'
import { TWO_PAGE_SPREAD_MIN_POINTS, offersTwoPageSpread } from './page-layout.ts'

/** Only in development and QA builds, as there is no beta channel here. */
export const pageCurlOffered = () => process.env.NODE_ENV !== 'production' || IS_QA_BUILD
export const pageCurlActive = (enabled = false) => pageCurlOffered() && enabled

export const outerCoverOffered = () => IS_IPHONE_DUO && outerCoverModule?.isSupported === true

export function useOffersTwoPageSpread(): boolean {
  const { width, height } = useWindowDimensions()
  return offersTwoPageSpread({
    isIOS: !IS_ANDROID,
    isDuo: IS_IPHONE_DUO,
    isPad: IS_IPAD,
    longerEdge: Math.max(width, height),
    minPoints: TWO_PAGE_SPREAD_MIN_POINTS,
  })
}
