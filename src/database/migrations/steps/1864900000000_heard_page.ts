import { addMissingColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

/** Adds the last page of a recording's text of which the second is known. */
export const heardPageUp = (db: Handle) => addMissingColumns(db, 'position', { heard_page: 'text' })
export const heardPageDown = (db: Handle) => dropColumns(db, 'position', 'heard_page')
