/*
 * Adds lists that books can be put on, together with one built-in list, and renames the status
 * 'TBR' to 'Reading'. `book_to_list` links the two sides and loses a row when either its book or
 * its list is deleted. The id of the built-in list is fixed and exported, so that a later step can
 * find its row.
 */
import { createTable, run, times, updateTrigger, type Handle } from '#app/database/migrations/statements.ts'

/** The list that every library has. */
export const tbrList = '7b8e1c2a-0000-4000-8000-000000000001'

export async function up(db: Handle) {
  await createTable(db, 'list', {
    uuid: 'text primary key not null',
    name: 'text not null',
    slug: 'text',
    sort_order: 'integer not null default 0',
    ...times,
  })
  await createTable(
    db,
    'book_to_list',
    {
      uuid: 'text primary key not null',
      list_uuid: 'text not null references list(uuid) on delete cascade',
      book_uuid: 'text not null references book(uuid) on delete cascade',
      ...times,
    },
    (table) => table.addUniqueConstraint('book_to_list_book_uuid_list_uuid', ['book_uuid', 'list_uuid']),
  )
  // The index allows each slug once, yet many lists can have none, as nulls are distinct.
  await run(
    db,
    'create unique index list_slug_idx on list (slug)',
    updateTrigger('list'),
    updateTrigger('book_to_list'),
    `insert into list (uuid, name, slug, sort_order) values ('${tbrList}', 'To Be Read', 'tbr', 0)`,
    `update status set name = 'Reading' where name = 'TBR'`,
  )
}
/**
 * `book_to_list` refers to `list` and is therefore dropped before it.
 */
export const down = (db: Handle) =>
  run(
    db,
    `update status set name = 'TBR' where name = 'Reading'`,
    'drop trigger if exists book_to_list_trigger',
    'drop table if exists book_to_list',
    'drop trigger if exists list_trigger',
    'drop index if exists list_slug_idx',
    'drop table if exists list',
  )
