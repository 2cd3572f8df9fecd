/** Fixed when the app is built. Every name says what it switches on. */
export const LECTERN_CLOUD_ENABLED: boolean = true
/** Narration of an ebook by a voice on the device. */
export const TTS_GENERATION_ENABLED: boolean = false
export const ABS_ADD_ENABLED: boolean = true
/** Sync through the platform's cloud records is part of the build; whether it runs is the next one. */
export const ICLOUD_SYNC_ENABLED: boolean = true
export const ICLOUD_SYNC_ACTIVE: boolean = true
/** Crash reports may carry personal data. */
export const BETA_DIAGNOSTICS_ENABLED: boolean = false
/** Reader diagnostics whatever the user's switch says. */
export const FORCE_VODURO_DIAGNOSTICS: boolean = false
/** Copies of one book from several sources count as one entry. */
export const BOOK_LINKING_ENABLED: boolean = true
export const READING_ACCOUNTS_ENABLED: boolean = true
export const LECTERN_LABS_ENABLED: boolean = false
export const CURIOS_TESTFLIGHT_ENABLED: boolean = false
/** Default of the preference `duoVoduroFullWidth`. */
export const DUO_VODURO_FULL_WIDTH: boolean = true
/** Whether the most verbose log can be chosen. */
export const allowDebugLogging: boolean = true
export const VOLUME_KEY_PAGING_ENABLED: boolean = true
export const SOURCE_HOMES_ENABLED: boolean = true

export const APP_VARIANT: string = process.env.EXPO_PUBLIC_APP_VARIANT ?? 'production'
export const IS_QA_BUILD: boolean = APP_VARIANT === 'qa'
export const DEV_FEATURES_ENABLED: boolean = IS_QA_BUILD

/** The gallery of the interface kit: in development, and in builds that are made to measure it. */
export const GALLERY_ENABLED: boolean =
  process.env.NODE_ENV !== 'production' || process.env.EXPO_PUBLIC_GALLERY === 'yes'
