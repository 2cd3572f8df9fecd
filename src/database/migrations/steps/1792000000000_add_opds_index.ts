/*
 * Adds a `source_url` to ebooks and audiobooks, and a table that records how far the indexing of
 * each library has come. Because `library_uuid` is the primary key, a library has at most one row,
 * which is deleted with the library or its server.
 */
import {
  addMissingColumns,
  createTable,
  dropColumns,
  ifMissing,
  run,
  times,
  updateTrigger,
  type Handle,
} from '#app/database/migrations/statements.ts'

/**
 * Also exported as the `up` of the next step, so it has to work when run twice: the drop accepts a
 * missing table, and only missing columns are added.
 */
export async function addSourceUrls(db: Handle) {
  await run(db, 'drop table if exists opds_catalog_entry')
  for (const table of ['ebook', 'audiobook']) await addMissingColumns(db, table, { source_url: 'text' })
}

export async function up(db: Handle) {
  await addSourceUrls(db)
  await createTable(
    db,
    'opds_library_index',
    {
      library_uuid: 'text primary key not null references server_library(uuid) on delete cascade',
      server_uuid: 'text not null references server(uuid) on delete cascade',
      enabled: "text not null default 'false'",
      status: "text not null default 'NONE'",
      progress: 'real not null default 0',
      entries_indexed: 'integer not null default 0',
      entries_total: 'integer not null default 0',
      root_url: 'text',
      next_url: 'text',
      last_indexed_at: 'text',
      last_error: 'text',
      engine_version: 'integer not null default 0',
      ...times,
    },
    ifMissing,
  )
  // The trigger is dropped first because creating one under a name already in use fails.
  // `library_uuid` is passed as the key since the table has no `uuid`.
  await run(
    db,
    'drop trigger if exists opds_library_index_trigger',
    updateTrigger('opds_library_index', 'library_uuid'),
  )
}
export async function down(db: Handle) {
  await run(
    db,
    'drop trigger if exists opds_library_index_trigger',
    'drop table if exists opds_library_index',
  )
  for (const table of ['audiobook', 'ebook']) await dropColumns(db, table, 'source_url')
}
