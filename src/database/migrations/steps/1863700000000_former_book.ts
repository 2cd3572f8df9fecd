import { createTable, type Handle, run } from '#app/database/migrations/statements.ts'

/**
 * Moves the notes about books that left their server from a preference to a table. Each start reads all preferences,
 * and a large library has thousands of such books.
 */
export async function formerBookUp(db: Handle) {
  const columns = {
    remote_id: 'text not null',
    source: 'text not null',
    book_uuid: 'text not null',
  }
  await createTable(db, 'former_book', columns, (table) =>
    table.addPrimaryKeyConstraint('former_book_pk', ['remote_id', 'source']),
  )
  await run(
    db,
    'create index former_book_uuid on former_book (book_uuid)',
    // "server id", or an id alone, which is unique unless it is a number
    `insert or ignore into former_book (remote_id, source, book_uuid)
      select iif(has_server, substr(note.key, 38), note.key), iif(has_server, substr(note.key, 1, 36), '*'), note.value
      from (select each.key, each.value, each.key glob '????????-????-????-????-???????????? ?*' as has_server
        from preferences, json_each(preferences.value) each where preferences.name = 'orphanedPositionsByKey') note
      where has_server or note.key glob '*[^0-9]*'`,
    `delete from preferences where name = 'orphanedPositionsByKey'`,
  )
}
export const formerBookDown = (db: Handle) => run(db, 'drop table former_book')
