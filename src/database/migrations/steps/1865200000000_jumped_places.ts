import { addMissingColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

/** Adds whether the user has only jumped to a book's place, and not read on there. */
export const jumpedPlacesUp = (db: Handle) =>
  addMissingColumns(db, 'position', { jumped: 'integer not null default 0' })
export const jumpedPlacesDown = (db: Handle) => dropColumns(db, 'position', 'jumped')
