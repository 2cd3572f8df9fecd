import { createTable, run, type Handle } from '#app/database/migrations/statements.ts'

export async function readingAccountsUp(db: Handle) {
  await createTable(db, 'reading_account', {
    uuid: 'text primary key',
    provider: 'text not null',
    provider_user_id: 'text not null',
    username: 'text',
    display_name: 'text',
    avatar_url: 'text',
    scopes: "text not null default ''",
    state: "text not null default 'linked'",
    options: "text not null default '{}'",
    linked_at: 'integer not null',
    updated_at: 'integer not null',
  })
  await run(
    db,
    `create unique index if not exists reading_account_provider_user_idx
      on reading_account (provider, provider_user_id)`,
  )
}
export const readingAccountsDown = (db: Handle) => run(db, 'drop table if exists reading_account')
