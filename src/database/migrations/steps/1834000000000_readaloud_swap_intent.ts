import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const readaloudSwapIntentUp = (db: Handle) =>
  addColumns(db, 'readaloud', { swap_requested_at: 'integer' })
export const readaloudSwapIntentDown = (db: Handle) => dropColumns(db, 'readaloud', 'swap_requested_at')
