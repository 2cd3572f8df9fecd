import { sql } from 'kysely'

/** Stays the same for one book across devices, re-syncs and backups: it is the id that its source gave it. */
export type BookKey = string

type SourceIds = { serverBookUuid?: string | null; opdsEntryId?: string | null }

export const bookKeyOf = (book: SourceIds): BookKey | null => book.serverBookUuid ?? book.opdsEntryId ?? null
/** Also keys device imports, by their content. */
export const linkKeyOf = (book: SourceIds & { localContentKey?: string | null }): BookKey | null =>
  bookKeyOf(book) ?? book.localContentKey ?? null

/** The same two for the query's `book`. */
export const bookKeySql = sql<BookKey | null>`coalesce(book.server_book_uuid, book.opds_entry_id)`
export const linkKeySql = sql<BookKey | null>`coalesce(book.server_book_uuid, book.opds_entry_id, book.local_content_key)`

/** A number names a book only on its server: what this device notes by key must not mix up two servers' books. */
export function ownKeyOf(book: SourceIds & { serverUuid: string | null }): BookKey | null {
  const key = bookKeyOf(book)
  return key && book.serverUuid && /^\d+$/.test(key) ? `${book.serverUuid}/${key}` : key
}
/** The same for the query's `book`. */
export const ownKeySql = sql<BookKey | null>`iif(${bookKeySql} not glob '*[^0-9]*' and book.server_uuid is not null,
  book.server_uuid || '/' || ${bookKeySql}, ${bookKeySql})`
