import { createTable, run, type Handle } from '#app/database/migrations/statements.ts'

export const patreonMembershipUp = (db: Handle) =>
  createTable(
    db,
    'patreon_membership',
    {
      server_uuid: 'text not null references server(uuid) on delete cascade',
      campaign_id: 'text not null',
      paid: 'integer not null',
      updated_at: 'integer not null',
    },
    (table) =>
      table.ifNotExists().addPrimaryKeyConstraint('patreon_membership_pk', ['server_uuid', 'campaign_id']),
  )
export const patreonMembershipDown = (db: Handle) => run(db, 'drop table if exists patreon_membership')
