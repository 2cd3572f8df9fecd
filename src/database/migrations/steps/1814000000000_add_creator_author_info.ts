import { addMissingColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) => addMissingColumns(db, 'creator', { image_url: 'text', bio: 'text' })
export const down = (db: Handle) => dropColumns(db, 'creator', 'bio', 'image_url')
