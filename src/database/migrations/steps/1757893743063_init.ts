/*
 * Creates the first schema from three declarations and then fills it with its starting rows. `up`
 * walks `tables`, adds the shared key and time columns to each entry and, where `unique` has an
 * entry under the same table name, a named constraint. Triggers and indexes follow once the tables
 * exist. Rows come last: the initial preferences, three statuses, and the import of an earlier
 * store, which is given the ids of two of those statuses. `down` reads the same declarations, so a
 * table or index added to them is also dropped.
 */
import { importEarlierStore, initialPreferences } from '#app/database/migrations/earlier-store-import.ts'
import { insertPreferences } from '#app/database/migrations/preference-rows.ts'
import { createTable, run, times, updateTrigger, type Handle } from '#app/database/migrations/statements.ts'
import { randomUUID } from '#app/platform/random.ts'

const id = { uuid: 'text primary key not null' }
/**
 * The column is nullable, so a row can exist without a server. No delete action is given, so while
 * SQLite enforces foreign keys, a server cannot be deleted as long as rows refer to it.
 */
const server = { server_uuid: 'text references server(uuid)' }
/**
 * For tables that can hold several rows for one book. They are deleted with the book.
 */
const book = { book_uuid: 'text not null references book(uuid) on delete cascade' }
/**
 * As `book`, but `unique` makes a second row for the same book fail.
 */
const oneForEachBook = { book_uuid: 'text not null unique references book(uuid) on delete cascade' }
/**
 * A row inserted without any of these values starts as 'NONE' with progress and queue position 0.
 */
const download = {
  download_status: "text not null default 'NONE'",
  download_progress: 'integer not null default 0',
  download_queue_position: 'integer not null default 0',
}

/**
 * Tables are created in this order and dropped in reverse. `position` can come before `book`,
 * because SQLite does not look for the referenced table until rows are changed. Yes and no are
 * stored as the texts 'true' and 'false', so the defaults carry their own quotes. `book_to_status`
 * allows one status for each book and has no foreign keys, so no delete cascades into it.
 */
const tables: Record<string, Record<string, string>> = {
  server: { name: 'text default null', base_url: 'text not null', username: 'text default null' },
  position: { locator: 'text not null', timestamp: 'integer not null', ...oneForEachBook },
  status: { name: 'text not null', is_default: 'text not null' },
  book_to_status: {
    status_uuid: 'text not null',
    book_uuid: 'text not null unique',
    dirty: "text not null default 'false'",
  },
  book: {
    id: 'integer',
    aligned_at: 'text',
    aligned_by_storyteller_version: 'text',
    aligned_with: 'text',
    description: 'text',
    language: 'text',
    publication_date: 'text',
    rating: 'integer',
    subtitle: 'text',
    suffix: "text not null default ''",
    title: 'text not null',
    ...server,
    ebook_cover_url: 'text',
    audiobook_cover_url: 'text',
  },
  audiobook: { manifest: 'text', ...download, ...oneForEachBook },
  ebook: { ...download, ...oneForEachBook, manifest: 'text', positions: 'text' },
  readaloud: {
    ...download,
    ...oneForEachBook,
    status: 'text not null',
    audio_manifest: 'text',
    epub_manifest: 'text',
    positions: 'text',
  },
  collection: {
    description: 'text',
    name: 'text not null',
    public: "text not null default 'true'",
    ...server,
  },
  creator: { file_as: 'text', name: 'text not null', ...server },
  series: { name: 'text not null', ...server },
  tag: { name: 'text not null', ...server },
  book_to_collection: {
    ...book,
    collection_uuid: 'text not null references collection(uuid) on delete cascade',
  },
  book_to_creator: {
    ...book,
    creator_uuid: 'text not null references creator(uuid) on delete cascade',
    role: 'text',
  },
  book_to_series: {
    ...book,
    series_uuid: 'text not null references series(uuid) on delete cascade',
    featured: "text not null default 'true'",
    position: 'real',
  },
  book_to_tag: { ...book, tag_uuid: 'text not null references tag(uuid) on delete cascade' },
  book_preferences: { ...book, name: 'text not null', value: 'text not null' },
  preferences: { name: 'text not null', value: 'text not null' },
  highlight: { ...book, color: 'text not null', locator: 'text not null' },
  bookmark: { ...book, locator: 'text not null' },
}

/**
 * Keyed by table name, which has to match a key of `tables` to have an effect. SQLite treats nulls
 * as distinct in a unique constraint: two tags 'Fantasy' with the same `server_uuid` clash, but
 * two with a null `server_uuid` do not.
 */
const unique: Record<string, { name: string; columns: string[] }> = {
  collection: { name: 'collection_name_server', columns: ['name', 'server_uuid'] },
  creator: { name: 'creator_name_server', columns: ['name', 'server_uuid'] },
  series: { name: 'series_name_server', columns: ['name', 'server_uuid'] },
  tag: { name: 'tag_name_server', columns: ['name', 'server_uuid'] },
  book_to_collection: {
    name: 'book_to_collection_book_uuid_collection_uuid',
    columns: ['book_uuid', 'collection_uuid'],
  },
  book_to_creator: {
    name: 'book_to_creator_book_uuid_creator_uuid',
    columns: ['book_uuid', 'creator_uuid'],
  },
  book_to_series: { name: 'book_to_series_book_uuid_series_uuid', columns: ['book_uuid', 'series_uuid'] },
  book_to_tag: { name: 'book_to_tag_book_uuid_tag_uuid', columns: ['book_uuid', 'tag_uuid'] },
  book_preferences: { name: 'book_preferences_book_uuid_name', columns: ['book_uuid', 'name'] },
}

/**
 * Maps the name of an index to the text after `on`: the first entry becomes `create index
 * index_book_to_creator_book_role on book_to_creator (book_uuid, role)`.
 */
const indexes = {
  index_book_to_creator_book_role: 'book_to_creator (book_uuid, role)',
  index_book_to_series_book: 'book_to_series (book_uuid)',
  index_book_to_tag_book: 'book_to_tag (book_uuid)',
  index_ebook_book: 'ebook (book_uuid)',
  index_audiobook_book: 'audiobook (book_uuid)',
  index_readaloud_book: 'readaloud (book_uuid)',
}

export async function up(db: Handle) {
  for (const [name, columns] of Object.entries(tables)) {
    // Undefined for a table without an entry, such as `book`. The callback then returns the table
    // builder unchanged.
    const constraint = unique[name]
    // `uuid` is spread first and the time columns last. A column of the same name in a later
    // spread would replace the earlier one.
    await createTable(db, name, { ...id, ...columns, ...times }, (table) =>
      constraint ? table.addUniqueConstraint(constraint.name, constraint.columns) : table,
    )
  }
  // Runs after the loop because triggers and indexes can only be created on tables that exist.
  await run(
    db,
    ...Object.keys(tables).map((table) => updateTrigger(table)),
    ...Object.entries(indexes).map(([index, columns]) => `create index ${index} on ${columns}`),
  )
  await insertPreferences(db, await initialPreferences())
  // The ids are made here and not within the insert, because the import below needs two of them.
  const [unread, toBeRead, completed] = [randomUUID(), randomUUID(), randomUUID()]
  await db
    .insertInto('status')
    .values([
      { uuid: unread, name: 'Unread', is_default: 'true' },
      { uuid: toBeRead, name: 'TBR', is_default: 'false' },
      { uuid: completed, name: 'Completed', is_default: 'false' },
    ])
    .execute()
  // Has to come last: the tables and the two status rows whose ids it receives must exist by then.
  await importEarlierStore(db, { toBeRead, completed })
}

/** Drops only existing tables, so that it also works after a partial creation. */
export const down = (db: Handle) =>
  run(
    db,
    ...Object.keys(indexes).map((index) => `drop index if exists ${index}`),
    ...Object.keys(tables)
      .toReversed()
      .map((table) => `drop table if exists ${table}`),
  )
