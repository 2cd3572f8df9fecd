/*
 * Inserts the preference `patchNotes`, an object with the single field `lastSeenVersion`, and
 * deletes it in `down`.
 */
import { deletePreferences, insertMissingPreferences } from '#app/database/migrations/preference-rows.ts'
import type { Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) => insertMissingPreferences(db, { patchNotes: { lastSeenVersion: '' } })
export const down = (db: Handle) => deletePreferences(db, 'patchNotes')
