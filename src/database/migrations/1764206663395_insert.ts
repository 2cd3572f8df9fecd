import { deletePreferences, insertPreferences } from './preference-rows.ts'
import type { Handle } from './statements.ts'

export const up = (db: Handle) => insertPreferences(db, { showVoduroUi: true })
export const down = (db: Handle) => deletePreferences(db, 'showVoduroUi')
