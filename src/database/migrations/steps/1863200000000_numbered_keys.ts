import { run, type Handle } from '#app/database/migrations/statements.ts'

const isNumber = "book_key not glob '*[^0-9]*'"
const books = `from book where coalesce(server_book_uuid, opds_entry_id) = book_key and server_uuid is not null`

/**
 * Removes matches of books that are identified by a number alone, if two servers use the same number. They are matched
 * again.
 */
export const numberedKeysUp = (db: Handle) =>
  run(
    db,
    ...['book_provider_link', 'provider_outbox'].map(
      (table) => `update or ignore ${table} set book_key = (select server_uuid || '/' || book_key ${books})
        where ${isNumber} and (select count(*) ${books}) = 1`,
    ),
    `update or ignore notification_state set book_key = server_uuid || '/' || book_key
      where ${isNumber} and server_uuid is not null`,
  )
export const numberedKeysDown = (db: Handle) =>
  run(
    db,
    ...['book_provider_link', 'provider_outbox', 'notification_state'].map(
      (table) => `update or ignore ${table} set book_key = substr(book_key, instr(book_key, '/') + 1)
        where book_key in (select server_uuid || '/' || coalesce(server_book_uuid, opds_entry_id) from book)`,
    ),
  )
