import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) => addColumns(db, 'audiobook', { chapters_synced_at: 'integer' })
export const down = (db: Handle) => dropColumns(db, 'audiobook', 'chapters_synced_at')
