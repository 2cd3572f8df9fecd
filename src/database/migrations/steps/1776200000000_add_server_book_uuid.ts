import { addColumns, dropColumns, run, type Handle } from '#app/database/migrations/statements.ts'

const index = 'book_server_uuid_server_book_uuid_idx'
export const createPartialIndex = `create unique index ${index} on book (server_uuid, server_book_uuid)
  where server_uuid is not null and server_book_uuid is not null`

/** From now on, a server's books are identified by the server's own ids. */
export async function up(db: Handle) {
  await addColumns(db, 'book', { server_book_uuid: 'text' })
  await run(
    db,
    createPartialIndex,
    // The next sync adds these again with their new ids. Books of this device would be lost. One with a number of the
    // first version is found by it, with its files and its position.
    'delete from book where server_uuid is not null and id is null',
    ...['creator', 'series', 'collection', 'tag'].map(
      (table) =>
        `delete from ${table} where server_uuid is not null and uuid not in (select ${table}_uuid from book_to_${table})`,
    ),
    'update server set last_list_books_response = null',
  )
}
export async function down(db: Handle) {
  await run(db, `drop index if exists ${index}`)
  await dropColumns(db, 'book', 'server_book_uuid')
}
