import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const serverColorUp = (db: Handle) => addColumns(db, 'server', { color: 'text' })
export const serverColorDown = (db: Handle) => dropColumns(db, 'server', 'color')
