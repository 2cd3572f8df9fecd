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
