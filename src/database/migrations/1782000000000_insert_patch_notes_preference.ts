import { deletePreferences, insertMissingPreferences } from './preference-rows.ts'
import type { Handle } from './statements.ts'

export const up = (db: Handle) => insertMissingPreferences(db, { patchNotes: { lastSeenVersion: '' } })
export const down = (db: Handle) => deletePreferences(db, 'patchNotes')
