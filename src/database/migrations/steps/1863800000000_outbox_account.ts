import { addMissingColumns, dropColumns, type Handle, run } from '#app/database/migrations/statements.ts'

const INDEX = 'provider_outbox_coalesce_idx'

/**
 * Adds whose change it is: the user's id at the provider. Changes of nobody belong to the account that is linked now, or
 * to the next one.
 */
export async function outboxAccountUp(db: Handle) {
  await addMissingColumns(db, 'provider_outbox', { account: `text not null default ''` })
  await run(
    db,
    `drop index if exists ${INDEX}`,
    `create unique index ${INDEX} on provider_outbox (provider, account, book_key, kind)`,
    `update provider_outbox set account = coalesce((select provider_user_id from reading_account
      where provider = provider_outbox.provider order by state = 'linked' desc, linked_at limit 1), '')`,
  )
}
export async function outboxAccountDown(db: Handle) {
  await run(
    db,
    `drop index if exists ${INDEX}`,
    `delete from provider_outbox where exists (select 1 from provider_outbox other
      where other.provider = provider_outbox.provider and other.book_key = provider_outbox.book_key
        and other.kind = provider_outbox.kind
        and (other.updated_at, other.uuid) > (provider_outbox.updated_at, provider_outbox.uuid))`,
    `create unique index ${INDEX} on provider_outbox (provider, book_key, kind)`,
  )
  await dropColumns(db, 'provider_outbox', 'account')
}
