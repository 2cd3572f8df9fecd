import { BOOK_FORMATS } from '#app/database/book-formats.ts'
import type { BookFormat } from '#app/database/schema.ts'

/* The formats for which a server or a linked copy comes first are stored as one text: "ebook,readaloud". */

export function parsePreferred(text: string | null | undefined): Set<BookFormat> {
  // An early migration wrote JSON lists, which read the same way
  const names: string[] = text?.match(/\w+/g) ?? []
  return new Set(BOOK_FORMATS.filter((format) => names.includes(format)))
}

/** Returns null when no format is left. */
export function withPreference(
  text: string | null | undefined,
  format: BookFormat,
  on: boolean,
): string | null {
  const preferred = parsePreferred(text)
  return BOOK_FORMATS.filter((each) => (each === format ? on : preferred.has(each))).join(',') || null
}

/** One copy of a book that has the format in question. */
type Holder = {
  bookUuid: string
  /** For which formats the reader chose this copy, and for which its server. */
  preferredFormats?: string | null
  serverPreferredFormats?: string | null
}

export const chosenHolderUuid = (holders: readonly Holder[], format: BookFormat): string | null =>
  holders.find((holder) => parsePreferred(holder.preferredFormats).has(format))?.bookUuid ?? null
/** Returns the copy from which the format is wanted, of those that have it: by the user's choice, else by that of a server. */
export const preferredHolderUuid = (holders: readonly Holder[], format: BookFormat): string | null =>
  chosenHolderUuid(holders, format) ??
  holders.find((holder) => parsePreferred(holder.serverPreferredFormats).has(format))?.bookUuid ??
  null
/** Returns the copy from which to take a format, of those that have it: the preferred one, else the book's own. */
export function pickCopy<Copy extends Holder>(
  holders: readonly Copy[],
  format: BookFormat,
  ownUuid: string,
): Copy | null {
  const uuid = preferredHolderUuid(holders, format) ?? ownUuid
  return holders.find(({ bookUuid }) => bookUuid === uuid) ?? holders[0] ?? null
}
