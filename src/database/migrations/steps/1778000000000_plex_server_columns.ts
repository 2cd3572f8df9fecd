/*
 * Adds three nullable text columns for Plex to `server`. `down` takes their names from the same
 * object.
 */
import { addMissingColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

const columns = { plex_token: 'text', plex_section_id: 'text', plex_machine_identifier: 'text' }

export const up = (db: Handle) => addMissingColumns(db, 'server', columns)
export const down = (db: Handle) => dropColumns(db, 'server', ...Object.keys(columns))
