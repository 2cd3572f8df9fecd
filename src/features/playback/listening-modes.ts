import { defaultPreferences } from '#app/core/preferences/default-preferences.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'

export const FENNOW_MODE_NOTICE = 'Fennow Mode is on'
export const FENNOW_MODE_HINT =
  'Fennow Mode is on, so chapter skipping is off. Turn it off in Settings → Reading & Listening → Listening.'
export const FENNOW_NOTICE_MS = 2500

/** Fennow Mode is listening without chapter skipping. */
export const isFennowMode = (preferences: { fennowMode?: boolean } | null | undefined): boolean =>
  preferences?.fennowMode ?? defaultPreferences.fennowMode

export type ChapterButtonState = 'hidden' | 'locked' | 'enabled'
export function chapterButtonState(book: { hasChapters: boolean; fennowMode: boolean }): ChapterButtonState {
  if (!book.hasChapters) return 'hidden'
  return book.fennowMode ? 'locked' : 'enabled'
}

export const shouldShowFennowNotice = (lastShownAt: number | null, now: number): boolean =>
  hasPassed(FENNOW_NOTICE_MS, lastShownAt, now)

export const listenToolbarSlot = (fennowMode: boolean) => (fennowMode ? 'history' : 'bookmark')

const statusSubtitles: Record<string, string> = {
  installed: 'On this computer',
  downloading: 'Downloading',
  downloadable: 'Downloads the first time a book reads along',
  unsupported: 'Not available on this device',
}
export const speechModelSubtitle = (status: string | null | undefined): string =>
  statusSubtitles[status ?? ''] ?? 'On-device'

export const needsDownloadNotice = (status: string | null | undefined): boolean => status === 'downloadable'
