/*
 * Adds the nullable text column `label` to `server_connection`, and drops it in `down`.
 */
import { addMissingColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) => addMissingColumns(db, 'server_connection', { label: 'text' })
export const down = (db: Handle) => dropColumns(db, 'server_connection', 'label')
