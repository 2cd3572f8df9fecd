import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) =>
  addColumns(db, 'reading_session', { sleep_seconds: 'real not null default 0' })
export const down = (db: Handle) => dropColumns(db, 'reading_session', 'sleep_seconds')
