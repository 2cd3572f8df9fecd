/*
 * Inserts four preferences with their starting values. Three of them are objects, each stored
 * under a single name.
 */
import { deletePreferences, insertPreferences } from '#app/database/migrations/preference-rows.ts'
import type { Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) =>
  insertPreferences(db, {
    home: { showWelcomeCard: true, shelfLayout: 'classic' },
    tabs: { showCollections: true, showStats: true },
    startupDestination: 'home',
    haptics: { reduced: false },
  })
/**
 * These names have to match the keys above, or a preference would stay behind.
 */
export const down = (db: Handle) => deletePreferences(db, 'home', 'tabs', 'startupDestination', 'haptics')
