import { deletePreferences, insertPreferences } from './preference-rows.ts'
import type { Handle } from './statements.ts'

export const up = (db: Handle) => insertPreferences(db, { logLevel: 'error' })
export const down = (db: Handle) => deletePreferences(db, 'logLevel')
