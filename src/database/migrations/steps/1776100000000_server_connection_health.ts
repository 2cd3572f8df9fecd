/*
 * Gives the addresses of a server a table of their own, so that one server can have several. `up`
 * first adds a suffix to three provider names, then creates `server_connection` and copies the
 * `base_url` of each server into it as its first connection. The column `base_url` itself stays in
 * place.
 */
import {
  addMissingColumns,
  createTable,
  run,
  times,
  updateTrigger,
  type Handle,
} from '#app/database/migrations/statements.ts'

/**
 * An SQL expression for a random version 4 uuid, needed because the insert below creates its rows
 * within SQLite. `hex(randomblob(2))` gives four digits, of which `substr(…, 2)` keeps the last
 * three, leaving room for the fixed 4 and for the variant digit. That digit is 8, 9, a or b:
 * `random() & 3` gives 0 to 3, and 1 is added because `substr` counts from 1.
 */
const newUuid = `lower(hex(randomblob(4))) || '-' || lower(hex(randomblob(2)))
  || '-4' || substr(lower(hex(randomblob(2))), 2)
  || '-' || substr('89ab', 1 + (random() & 3), 1) || substr(lower(hex(randomblob(2))), 2)
  || '-' || lower(hex(randomblob(6)))`

/** Adds a table for the addresses of a server. */
export async function up(db: Handle) {
  // The update below reads `provider`, so the column must exist by then.
  await addMissingColumns(db, 'server', { provider: "text not null default 'storyteller_manual'" })
  // 'opds' becomes 'opds_manual'. The new names are not in the list, so a second run would change
  // nothing.
  await run(
    db,
    `update server set provider = provider || '_manual' where provider in ('opds', 'plex', 'audiobookshelf')`,
  )
  await createTable(db, 'server_connection', {
    uuid: 'text primary key not null',
    server_uuid: 'text not null references server(uuid) on delete cascade',
    url: 'text not null',
    health_check_url: 'text',
    enabled: "text not null default 'true'",
    priority: 'integer not null default 0',
    is_active: "text not null default 'true'",
    last_status: 'text',
    last_latency_ms: 'integer',
    last_http_status: 'integer',
    last_checked_at: 'text',
    last_error: 'text',
    ...times,
  })
  // The unique index is listed before the insert, so the copied rows are already held to one for
  // each server and url. `not exists` skips a pair that is present, which would otherwise make the
  // whole insert fail.
  await run(
    db,
    'create unique index server_connection_server_uuid_url_idx on server_connection (server_uuid, url)',
    'create index server_connection_server_uuid_idx on server_connection (server_uuid)',
    updateTrigger('server_connection'),
    `insert into server_connection (uuid, server_uuid, url, enabled, priority, is_active)
      select ${newUuid}, uuid, base_url, 'true', 0, 'true' from server
      where not exists (
        select 1 from server_connection where server_uuid = server.uuid and url = server.base_url
      )`,
  )
}
export const down = (db: Handle) =>
  run(
    db,
    'drop trigger if exists server_connection_trigger',
    'drop index if exists server_connection_server_uuid_url_idx',
    'drop index if exists server_connection_server_uuid_idx',
    'drop table if exists server_connection',
    `update server set provider = 'storyteller_manual'
      where provider in ('opds_manual', 'plex_manual', 'audiobookshelf_manual')`,
  )
