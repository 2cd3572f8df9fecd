/*
 * Adds the text column `patreon_post_id` to `book`, null for books already stored.
 */
import { addMissingColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) => addMissingColumns(db, 'book', { patreon_post_id: 'text' })
export const down = (db: Handle) => dropColumns(db, 'book', 'patreon_post_id')
