import { createTable, run, type Handle } from '#app/database/migrations/statements.ts'

export async function bookProviderLinksUp(db: Handle) {
  await createTable(
    db,
    'book_provider_link',
    {
      book_key: 'text not null',
      provider: 'text not null',
      provider_book_id: 'text not null',
      provider_edition_id: 'text',
      provider_user_book_id: 'text',
      matched_by: 'text not null',
      title: 'text',
      confirmed_at: 'integer',
      created_at: 'integer not null',
      updated_at: 'integer not null',
    },
    (table) => table.addPrimaryKeyConstraint('book_provider_link_pk', ['book_key', 'provider']),
  )
  await run(
    db,
    `create index if not exists book_provider_link_provider_idx
      on book_provider_link (provider, provider_book_id)`,
  )
}
export const bookProviderLinksDown = (db: Handle) => run(db, 'drop table if exists book_provider_link')
