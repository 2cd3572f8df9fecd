import type { SettingsAvailability } from '#app/features/settings/registry.ts'

/** What an Android phone offers with a production build. */
export const androidAvailability: SettingsAvailability = {
  devFeatures: false,
  narration: false,
  readingAccounts: true,
  labs: false,
  devQa: false,
  twoPageSpread: false,
  pageCurl: false,
  outerCover: false,
  phone: false,
}
