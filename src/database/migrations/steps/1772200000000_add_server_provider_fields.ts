/*
 * Adds three columns to `server`. Existing rows get the defaults of `provider` and `managed`,
 * while `capabilities` is null for them.
 */
import { addMissingColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) =>
  addMissingColumns(db, 'server', {
    provider: "text not null default 'storyteller_manual'",
    managed: "text not null default 'false'",
    capabilities: 'text',
  })
export const down = (db: Handle) => dropColumns(db, 'server', 'capabilities', 'managed', 'provider')
