import { createTable, run, type Handle } from '#app/database/migrations/statements.ts'

export async function providerOutboxUp(db: Handle) {
  await createTable(db, 'provider_outbox', {
    uuid: 'text primary key',
    provider: 'text not null',
    book_key: 'text not null',
    book_uuid: 'text not null',
    kind: 'text not null',
    payload: "text not null default '{}'",
    attempts: 'integer not null default 0',
    next_attempt_at: 'integer not null',
    blocked: 'text',
    last_error: 'text',
    created_at: 'integer not null',
    updated_at: 'integer not null',
  })
  await run(
    db,
    `create unique index if not exists provider_outbox_coalesce_idx
      on provider_outbox (provider, book_key, kind)`,
  )
}
export const providerOutboxDown = (db: Handle) => run(db, 'drop table if exists provider_outbox')
