import { createTable, ifMissing, run, times, type Handle } from '#app/database/migrations/statements.ts'

export async function up(db: Handle) {
  await createTable(
    db,
    'notification_state',
    {
      book_key: 'text primary key not null',
      server_uuid: 'text',
      notified_at: times.created_at,
    },
    ifMissing,
  )
  await run(
    db,
    'create index if not exists notification_state_server_uuid_idx on notification_state (server_uuid)',
  )
}
export const down = (db: Handle) =>
  run(
    db,
    'drop index if exists notification_state_server_uuid_idx',
    'drop table if exists notification_state',
  )
