/*
 * Creates `server_library`, whose rows belong to a server and are deleted with it. New rows are
 * enabled unless stated otherwise.
 */
import { createTable, run, times, updateTrigger, type Handle } from '#app/database/migrations/statements.ts'

export async function up(db: Handle) {
  await createTable(db, 'server_library', {
    uuid: 'text primary key not null',
    server_uuid: 'text not null references server(uuid) on delete cascade',
    key: 'text not null',
    label: 'text not null',
    enabled: "text not null default 'true'",
    ...times,
  })
  // A key is unique only within its server: two servers can both have a library with the key '1',
  // but one server cannot have two.
  await run(
    db,
    'create unique index server_library_server_uuid_key_idx on server_library (server_uuid, key)',
    updateTrigger('server_library'),
  )
}
export const down = (db: Handle) =>
  run(
    db,
    'drop trigger if exists server_library_trigger',
    'drop index if exists server_library_server_uuid_key_idx',
    'drop table if exists server_library',
  )
