import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) =>
  addColumns(db, 'list', { auto_generate_narration: 'integer not null default 0' })
export const down = (db: Handle) => dropColumns(db, 'list', 'auto_generate_narration')
