/*
 * Adds the nullable text column `clips` to `readaloud`, and drops it in `down`.
 */
import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) => addColumns(db, 'readaloud', { clips: 'text' })
export const down = (db: Handle) => dropColumns(db, 'readaloud', 'clips')
