import type { SettingsAvailability } from '#app/features/settings/registry.ts'

/** The settings that are available on an Android phone in a production build. */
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
  appIcons: false,
  wallpaperColors: true,
}
