import {
  addColumns,
  createTable,
  dropColumns,
  run,
  type Handle,
} from '#app/database/migrations/statements.ts'

const serverColumns = { plex_server_name: 'text', plex_library_title: 'text', pinned_connection_uri: 'text' }

export async function up(db: Handle) {
  await createTable(db, 'plex_resource', {
    machine_identifier: 'text primary key',
    name: 'text not null',
    access_token: 'text',
    connections: 'text',
    owned: "text not null default 'false'",
    last_seen_at: 'integer not null default 0',
  })
  await addColumns(db, 'server', serverColumns)
}
export async function down(db: Handle) {
  await run(db, 'drop table if exists plex_resource')
  await dropColumns(db, 'server', ...Object.keys(serverColumns))
}
