import { useWindowDimensions } from 'react-native'
import { APP_VARIANT } from '#app/core/build-flags.ts'
import { outerCoverModule } from '#app/platform/display/display.ts'
import { IS_ANDROID, IS_IPAD } from '#app/platform/system.ts'
import { IS_IPHONE_DUO } from '#app/ui/layout/display-features.ts'
import { TWO_PAGE_SPREAD_MIN_POINTS, offersTwoPageSpread } from './page-layout.ts'

const pageCurlOfferedIn = (build: { isDev: boolean; variant?: string; testChannel: boolean }) =>
  build.isDev || build.variant?.trim().toLowerCase() === 'qa' || build.testChannel

/** Only in development and QA builds: a computer has no store with a channel for testers. */
export const pageCurlOffered = () =>
  pageCurlOfferedIn({
    isDev: process.env.NODE_ENV !== 'production',
    variant: APP_VARIANT,
    testChannel: false,
  })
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
