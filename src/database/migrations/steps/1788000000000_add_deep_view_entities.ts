/*
 * Creates three tables for what is found in the text of books: the entities of a book, the places
 * where each occurs, and one row for each book with the state of its indexing. Deleting a book
 * deletes its entities and its index row, and the occurrences follow their entity.
 */
import { createTable, run, times, updateTrigger, type Handle } from '#app/database/migrations/statements.ts'

export async function up(db: Handle) {
  // The same `canonical` can appear twice in a book if `kind` differs, but not with the same kind.
  // Only the creation time is kept, and the table gets no update trigger.
  await createTable(
    db,
    'entity',
    {
      uuid: 'text primary key not null',
      book_uuid: 'text not null references book(uuid) on delete cascade',
      canonical: 'text not null',
      kind: 'text not null',
      count: 'integer not null default 0',
      first_locator: 'text',
      first_chapter_index: 'integer',
      created_at: times.created_at,
    },
    (table) => table.addUniqueConstraint('entity_book_canonical_kind', ['book_uuid', 'canonical', 'kind']),
  )
  // `book_uuid` is a plain copy without a reference here. These rows disappear through
  // `entity_uuid` alone.
  await createTable(db, 'entity_occurrence', {
    uuid: 'text primary key not null',
    entity_uuid: 'text not null references entity(uuid) on delete cascade',
    book_uuid: 'text not null',
    chapter_index: 'integer not null',
    locator: 'text not null',
    surface: 'text',
  })
  // The book itself is the primary key, so a book has at most one row.
  await createTable(db, 'deep_view_index', {
    book_uuid: 'text primary key not null references book(uuid) on delete cascade',
    status: "text not null default 'NONE'",
    progress: 'real not null default 0',
    chapters_done: 'integer not null default 0',
    chapters_total: 'integer not null default 0',
    engine_version: 'integer not null default 0',
    ...times,
  })
  // The first index serves reading the entities of a book from the highest count down. The trigger
  // is told the key column because `deep_view_index` has no `uuid`.
  await run(
    db,
    'create index entity_book_count_idx on entity (book_uuid, count desc)',
    'create index entity_book_canonical_idx on entity (book_uuid, canonical)',
    'create index entity_occurrence_entity_idx on entity_occurrence (entity_uuid, chapter_index)',
    updateTrigger('deep_view_index', 'book_uuid'),
  )
}
/**
 * Occurrences refer to entities, so they are dropped first.
 */
export const down = (db: Handle) =>
  run(
    db,
    'drop trigger if exists deep_view_index_trigger',
    'drop table if exists deep_view_index',
    'drop table if exists entity_occurrence',
    'drop table if exists entity',
  )
