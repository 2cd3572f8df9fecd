import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) => addColumns(db, 'readaloud', { generated: "text not null default 'false'" })
export const down = (db: Handle) => dropColumns(db, 'readaloud', 'generated')
