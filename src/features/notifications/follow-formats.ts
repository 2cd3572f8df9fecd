import { BOOK_FORMATS } from '#app/database/book-formats.ts'
import type { BookFormat } from '#app/database/schema.ts'

/** Null means any format. */
export type NotificationFormat = BookFormat | null
export type FormatFlags = Record<NonNullable<NotificationFormat>, boolean>

export const NOTIFICATION_FORMAT_CHOICES = [
  { value: 'any', format: null, label: 'Any Format' },
  { value: 'ebook', format: 'ebook', label: 'Ebooks' },
  { value: 'audiobook', format: 'audiobook', label: 'Audiobooks' },
  { value: 'readaloud', format: 'readaloud', label: 'Readalouds' },
] as const
export const FORMAT_OPTIONS = NOTIFICATION_FORMAT_CHOICES.map(({ format, label }) => ({
  value: format,
  label,
}))

export const parseNotificationFormat = (value: string | null | undefined): NotificationFormat =>
  BOOK_FORMATS.find((format) => format === value) ?? null

export const notificationFormatLabel = (format: string | null | undefined): string =>
  (NOTIFICATION_FORMAT_CHOICES.find((choice) => choice.format === format) ?? NOTIFICATION_FORMAT_CHOICES[0])
    .label

/** A readaloud has both text and narration, so it passes every filter. */
export const bookMatchesFormat = (formats: FormatFlags, format: NotificationFormat): boolean =>
  format === null || formats[format] || formats.readaloud
