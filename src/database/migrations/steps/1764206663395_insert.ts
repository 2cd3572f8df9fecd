/*
 * Inserts the preference `showVoduroUi` with the value true, and deletes it in `down`.
 */
import { deletePreferences, insertPreferences } from '#app/database/migrations/preference-rows.ts'
import type { Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) => insertPreferences(db, { showVoduroUi: true })
export const down = (db: Handle) => deletePreferences(db, 'showVoduroUi')
