import { defaultPreferences } from '#app/core/preferences/default-preferences.ts'

export const FENNOW_MODE_NOTICE = 'Fennow Mode is on'
export const FENNOW_MODE_HINT =
  'Fennow Mode is on, so chapter skipping is off. Turn it off in Settings, Listening, Advanced.'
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
  lastShownAt === null || now - lastShownAt >= FENNOW_NOTICE_MS

export const listenToolbarSlot = (fennowMode: boolean) => (fennowMode ? 'history' : 'bookmark')

/** The models that match narration to text for Immersive Mode. */
export const SPEECH_MODELS = [
  { id: 'whisper', title: 'Whisper', available: true },
  { id: 'second', title: 'Second model', available: false },
  { id: 'third', title: 'Third model', available: false },
]
export const DEFAULT_SPEECH_MODEL_ID = SPEECH_MODELS.find(({ available }) => available)?.id ?? 'whisper'

const statusSubtitles: Record<string, string> = {
  installed: 'On this iPhone',
  downloading: 'Downloading',
  downloadable: 'Downloads the first time a book reads along',
  unsupported: 'Not available on this device',
}
export const speechModelSubtitle = (
  model: { available: boolean },
  status: string | null | undefined,
): string => (model.available ? (statusSubtitles[status ?? ''] ?? 'On-device') : 'Coming later')

export const needsDownloadNotice = (status: string | null | undefined): boolean => status === 'downloadable'
