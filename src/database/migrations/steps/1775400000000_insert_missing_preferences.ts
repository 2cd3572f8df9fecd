/*
 * Supplies values for five preferences, using the insert for missing ones because an earlier step
 * already inserts `haptics`. Both directions read `values`, so a new entry needs no other change.
 */
import { deletePreferences, insertMissingPreferences } from '#app/database/migrations/preference-rows.ts'
import type { Handle } from '#app/database/migrations/statements.ts'

const values = {
  audio: { speed: 1, skipForwardSeconds: 15, skipBackwardSeconds: 15 },
  accentColor: 'indigo',
  readaloudColor: 'yellow',
  haptics: { reduced: false },
  menuHints: { enabled: true },
}

export const up = (db: Handle) => insertMissingPreferences(db, values)
export const down = (db: Handle) => deletePreferences(db, ...Object.keys(values))
