import { createTable, run, times, type Handle } from '#app/database/migrations/statements.ts'

/** Adds links, with which copies of a book from several sources appear as one entry of the library. */
export async function bookLinksUp(db: Handle) {
  await createTable(db, 'book_group', {
    uuid: 'text primary key not null',
    primary_book_uuid: 'text',
    pinned_primary_book_uuid: 'text',
    ...times,
  })
  await createTable(db, 'book_link', {
    uuid: 'text primary key not null',
    group_uuid: 'text not null references book_group(uuid) on delete cascade',
    book_uuid: 'text not null references book(uuid) on delete cascade',
    book_key: 'text',
    origin: 'text not null',
    reason: 'text',
    confidence: 'real',
    created_at: times.created_at,
  })
  await createTable(db, 'book_link_veto', {
    uuid: 'text primary key not null',
    book_key_a: 'text not null',
    book_key_b: 'text not null',
    reason: 'text',
    created_at: times.created_at,
  })
  await run(
    db,
    'create unique index if not exists book_link_book_uuid_idx on book_link (book_uuid)',
    'create index if not exists book_link_group_uuid_idx on book_link (group_uuid)',
    'create index if not exists book_link_book_key_idx on book_link (book_key)',
    'create index if not exists book_group_primary_idx on book_group (primary_book_uuid)',
    'create unique index if not exists book_link_veto_pair_idx on book_link_veto (book_key_a, book_key_b)',
    `create view if not exists book_entry as
      select b.uuid as book_uuid, coalesce(g.primary_book_uuid, b.uuid) as entry_uuid
      from book b left join book_link l on l.book_uuid = b.uuid left join book_group g on g.uuid = l.group_uuid`,
  )
}
export const bookLinksDown = (db: Handle) =>
  run(
    db,
    'drop view if exists book_entry',
    'drop table if exists book_link_veto',
    'drop table if exists book_link',
    'drop table if exists book_group',
  )
