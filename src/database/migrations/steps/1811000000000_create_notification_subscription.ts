import { createTable, ifMissing, run, times, type Handle } from '#app/database/migrations/statements.ts'

export async function up(db: Handle) {
  await createTable(
    db,
    'notification_subscription',
    {
      uuid: 'text primary key not null',
      scope: 'text not null',
      ref: 'text not null',
      label: 'text not null',
      created_at: times.created_at,
    },
    ifMissing,
  )
  await run(
    db,
    `create unique index if not exists notification_subscription_scope_ref_idx
      on notification_subscription (scope, ref)`,
  )
}
export const down = (db: Handle) =>
  run(
    db,
    'drop index if exists notification_subscription_scope_ref_idx',
    'drop table if exists notification_subscription',
  )
