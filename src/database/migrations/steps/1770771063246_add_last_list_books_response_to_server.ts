/*
 * Adds the text column `last_list_books_response` to `server`, which is null for servers already
 * stored.
 */
import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) => addColumns(db, 'server', { last_list_books_response: 'text' })
export const down = (db: Handle) => dropColumns(db, 'server', 'last_list_books_response')
