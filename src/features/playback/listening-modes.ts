import { defaultPreferences } from '#app/core/preferences/default-preferences.ts'

export const FENNOW_MODE_NOTICE = 'Fennow Mode is on'
export const FENNOW_MODE_HINT =
  'Fennow Mode is on, so chapter skipping is off. Turn it off in Settings → Reading & Listening → Listening.'
export const FENNOW_NOTICE_MS = 2500

/** Fennow Mode is listening without chapter skipping. */
export const isFennowMode = (preferences: { fennowMode?: boolean } | null | undefined): boolean =>
  preferences?.fennowMode ?? defaultPreferences.fennowMode
