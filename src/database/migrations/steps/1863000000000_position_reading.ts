import { addMissingColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

/** Adds when the current reading of a book began, and whether its position must still be sent to the book's servers. */
export const positionReadingUp = (db: Handle) =>
  addMissingColumns(db, 'position', { started_at: 'integer', unsent: 'integer not null default 0' })
export const positionReadingDown = (db: Handle) => dropColumns(db, 'position', 'unsent', 'started_at')
