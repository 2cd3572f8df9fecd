import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) => addColumns(db, 'list', { short_name: 'text' })
export const down = (db: Handle) => dropColumns(db, 'list', 'short_name')
