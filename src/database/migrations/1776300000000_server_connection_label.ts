import { addColumns, dropColumns, type Handle } from './statements.ts'

export const up = (db: Handle) => addColumns(db, 'server_connection', { label: 'text' })
export const down = (db: Handle) => dropColumns(db, 'server_connection', 'label')
