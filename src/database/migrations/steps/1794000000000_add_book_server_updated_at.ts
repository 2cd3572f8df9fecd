/*
 * Adds the text column `server_updated_at` to `book`, null for books already stored.
 */
import { addMissingColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) => addMissingColumns(db, 'book', { server_updated_at: 'text' })
export const down = (db: Handle) => dropColumns(db, 'book', 'server_updated_at')
