import type { BookFormat } from '#host/files/storage-kinds.ts'

/** One copy of a book that has the format in question. */
type Holder = {
  bookUuid: string
  /** For which formats the reader chose this copy, and for which its server. */
  preferredFormats: string | null
  serverPreferredFormats: string | null
}

/** Stored as names with commas between them. */
const names = (stored: string | null, format: BookFormat) => !!stored?.match(/\w+/g)?.includes(format)

export const chosenHolderUuid = (holders: readonly Holder[], format: BookFormat): string | null =>
  holders.find(({ preferredFormats }) => names(preferredFormats, format))?.bookUuid ?? null
export const primaryServerHolderUuid = (holders: readonly Holder[], format: BookFormat): string | null =>
  holders.find(({ serverPreferredFormats }) => names(serverPreferredFormats, format))?.bookUuid ?? null
