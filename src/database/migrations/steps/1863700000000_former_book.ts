import { createTable, type Handle, run } from '#app/database/migrations/statements.ts'

const covers = { ebook_cover_local_path: 'ebook_cover', audiobook_cover_local_path: 'audiobook_cover' }
const noted = (column: string) =>
  `(select ${column} from former_book where book_uuid = new.uuid and ${column} is not null)`

/**
 * Moves the notes about books that left their server from a preference to a table. Each start reads all preferences,
 * and a large library has thousands of such books. A book that returns gets the covers that the user chose for it.
 */
export async function formerBookUp(db: Handle) {
  const columns = {
    remote_id: 'text not null',
    source: 'text not null',
    book_uuid: 'text not null',
    server_uuid: 'text',
    ebook_cover: 'text',
    audiobook_cover: 'text',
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
    `create trigger former_book_covers after insert on book for each row when exists ${noted('coalesce(ebook_cover, audiobook_cover)')}
      begin update book set ${Object.entries(covers)
        .map(([column, cover]) => `${column} = coalesce(${column}, ${noted(cover)})`)
        .join(', ')} where uuid = new.uuid; end`,
  )
}
export const formerBookDown = (db: Handle) =>
  run(db, 'drop trigger former_book_covers', 'drop table former_book')
