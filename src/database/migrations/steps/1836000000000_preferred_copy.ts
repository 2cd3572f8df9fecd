import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const preferredCopyUp = (db: Handle) => addColumns(db, 'book_link', { preferred_formats: 'text' })
export const preferredCopyDown = (db: Handle) => dropColumns(db, 'book_link', 'preferred_formats')
