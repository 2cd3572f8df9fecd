/*
 * Adds `plex_last_synced_at` to `server` as a real number, null for servers already stored.
 */
import { addMissingColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) => addMissingColumns(db, 'server', { plex_last_synced_at: 'real' })
export const down = (db: Handle) => dropColumns(db, 'server', 'plex_last_synced_at')
