import { DEV_FEATURES_ENABLED } from '#app/core/build-flags.ts'

/** Returns whether screens show features for developers. */
export const useDevFeatures = (): { devFeaturesEnabled: boolean } => ({
  devFeaturesEnabled: DEV_FEATURES_ENABLED,
})
