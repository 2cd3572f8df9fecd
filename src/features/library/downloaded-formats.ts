import type { EntryBook, EntrySource } from '#app/database/entries/entry-books.ts'
import type { BookFormat, DownloadStatus } from '#app/database/schema.ts'
import { FORMAT_ORDER } from './format-texts.ts'

/** Any record with a book's format rows. */
export type WithFormatRows = Partial<Record<BookFormat, { downloadStatus: DownloadStatus } | null>>
type CopyStatuses = Pick<EntrySource, `${BookFormat}DownloadStatus`>

/** The book's own formats that are on the device. */
export const getDownloadedFormats = (book: WithFormatRows): BookFormat[] =>
  FORMAT_ORDER.filter((format) => book[format]?.downloadStatus === 'DOWNLOADED')

/** True when any format of the book or of a linked copy has this status. */
export const hasDownloadStatus = (
  book: WithFormatRows & { sources?: readonly CopyStatuses[] },
  status: DownloadStatus,
): boolean =>
  FORMAT_ORDER.some(
    (format) =>
      book[format]?.downloadStatus === status ||
      book.sources?.some((copy) => copy[`${format}DownloadStatus`] === status),
  )

/** True for a book that can't be downloaded again. A followed story has no server, but is loaded from its site. */
export const isDeviceOnlyBook = ({
  serverUuid,
  isRoyalRoad,
}: Pick<EntryBook, 'serverUuid' | 'isRoyalRoad'>): boolean => !serverUuid && !isRoyalRoad

type Copy = CopyStatuses & Parameters<typeof isDeviceOnlyBook>[0]
/**
 * Whether the format is on the device, or can be downloaded. A copy that left its server still names what wasn't
 * downloaded from there.
 */
export function canProvide(copy: Copy, format: BookFormat): boolean {
  const status = copy[`${format}DownloadStatus`]
  return status === 'DOWNLOADED' || (!!status && !isDeviceOnlyBook(copy))
}
/** Returns the copies that can provide a format, of those that name it; if none can, all of these. */
export function availableCopies<Source extends Copy>(
  copies: readonly Source[],
  format: BookFormat,
): readonly Source[] {
  const available = copies.filter((copy) => canProvide(copy, format))
  return available.length ? available : copies
}

/** The fields of a book that tell what removing its formats deletes. */
export type RemovableBook = Pick<EntryBook, 'uuid' | 'title' | 'serverUuid' | 'isRoyalRoad' | 'sources'>
export type Removal = 'files' | 'format' | 'copy'
/**
 * Returns what goes when the user removes formats of a copy: their files, which can be downloaded or generated again, or
 * what is only here. These are the formats alone while the linked copy has another one on the device, else the whole copy.
 */
export function removalOf(book: RemovableBook, copyUuid: string, ...formats: BookFormat[]): Removal {
  const copy = book.sources.find(({ bookUuid }) => bookUuid === copyUuid)
  const holder = copyUuid === book.uuid ? book : copy
  const isGenerated = copy?.readaloudGenerated === 'true'
  const goes = (format: BookFormat) =>
    // Generated audio can't be played without its ebook
    formats.includes(format) || (format === 'readaloud' && isGenerated && formats.includes('ebook'))
  if (!holder || !isDeviceOnlyBook(holder)) return 'files'
  if (isGenerated && formats.every((format) => format === 'readaloud')) return 'files'
  const keepsOther = FORMAT_ORDER.some(
    (each) => !goes(each) && copy?.[`${each}DownloadStatus`] === 'DOWNLOADED',
  )
  return keepsOther && book.sources.length > 1 ? 'format' : 'copy'
}

export const entryHoldsCopy = (
  entry: { uuid: string; sources?: readonly { bookUuid: string }[] },
  bookUuid: string,
): boolean => entry.uuid === bookUuid || !!entry.sources?.some((copy) => copy.bookUuid === bookUuid)
