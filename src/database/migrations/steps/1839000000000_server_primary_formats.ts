import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const serverPrimaryFormatsUp = (db: Handle) => addColumns(db, 'server', { preferred_formats: 'text' })
export const serverPrimaryFormatsDown = (db: Handle) => dropColumns(db, 'server', 'preferred_formats')
