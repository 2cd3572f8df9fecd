import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

const columns = { removed_from_server_at: 'text', removed_from_server_name: 'text' }

export const removedFromServerUp = (db: Handle) => addColumns(db, 'book', columns)
export const removedFromServerDown = (db: Handle) => dropColumns(db, 'book', ...Object.keys(columns))
