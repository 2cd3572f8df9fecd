import { useMemo } from 'react'
import { LECTERN_LABS_ENABLED, READING_ACCOUNTS_ENABLED } from '#app/core/build-flags.ts'
import { isDynamicColorAvailable } from '#app/features/appearance/theme.ts'
import { useDevFeatures } from '#app/features/navigation/dev-features.ts'
import {
  outerCoverOffered,
  pageCurlOffered,
  useOffersTwoPageSpread,
} from '#app/features/reader/settings/offers.ts'
import { HAS_APP_ICONS, HAS_NARRATION, IN_BROWSER } from '#app/platform/system.ts'
import type { SettingsAvailability } from './registry.ts'

/** Returns which settings this build and this device support. */
export function useSettingsAvailability(): SettingsAvailability {
  const { devFeaturesEnabled: devFeatures } = useDevFeatures()
  const twoPageSpread = useOffersTwoPageSpread()
  return useMemo(
    () => ({
      devFeatures,
      narration: HAS_NARRATION,
      readingAccounts: READING_ACCOUNTS_ENABLED,
      labs: LECTERN_LABS_ENABLED,
      devQa: LECTERN_LABS_ENABLED || devFeatures,
      twoPageSpread,
      pageCurl: pageCurlOffered(),
      outerCover: outerCoverOffered(),
      phone: !IN_BROWSER,
      appIcons: HAS_APP_ICONS,
      wallpaperColors: isDynamicColorAvailable(),
    }),
    [devFeatures, twoPageSpread],
  )
}
