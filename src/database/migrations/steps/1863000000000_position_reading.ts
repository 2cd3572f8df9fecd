import { addMissingColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

/** When the current reading of a book began, and whether its place still has to reach the book's servers. */
export const positionReadingUp = (db: Handle) =>
  addMissingColumns(db, 'position', { started_at: 'integer', unsent: 'integer not null default 0' })
export const positionReadingDown = (db: Handle) => dropColumns(db, 'position', 'unsent', 'started_at')
