/*
 * Inserts the preference `logLevel` with the value 'error', and deletes it in `down`.
 */
import { deletePreferences, insertPreferences } from '#app/database/migrations/preference-rows.ts'
import type { Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) => insertPreferences(db, { logLevel: 'error' })
export const down = (db: Handle) => deletePreferences(db, 'logLevel')
