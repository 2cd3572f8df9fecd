import { DEV_FEATURES_ENABLED } from '#app/core/build-flags.ts'

/** Whether screens show what is for developers alone. */
export const useDevFeatures = (): { devFeaturesEnabled: boolean } => ({
  devFeaturesEnabled: DEV_FEATURES_ENABLED,
})
