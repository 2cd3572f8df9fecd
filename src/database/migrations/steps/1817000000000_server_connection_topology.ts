import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

const columns = {
  kind: 'text',
  identity_verified: 'integer',
  consecutive_failures: 'integer not null default 0',
  consecutive_successes: 'integer not null default 0',
}

export const up = (db: Handle) => addColumns(db, 'server_connection', columns)
export const down = (db: Handle) => dropColumns(db, 'server_connection', ...Object.keys(columns))
