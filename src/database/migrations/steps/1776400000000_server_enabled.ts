/*
 * Adds `enabled` to `server` as text. Servers already stored get 'true'.
 */
import { addMissingColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) => addMissingColumns(db, 'server', { enabled: "text not null default 'true'" })
export const down = (db: Handle) => dropColumns(db, 'server', 'enabled')
