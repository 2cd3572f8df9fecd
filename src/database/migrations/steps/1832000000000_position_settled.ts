import { addColumns, dropColumns, run, type Handle } from '#app/database/migrations/statements.ts'

export async function positionSettledUp(db: Handle) {
  await addColumns(db, 'position', { settled_locator: 'text', settled_at: 'integer' })
  await run(db, 'update position set settled_locator = locator, settled_at = timestamp')
}
export const positionSettledDown = (db: Handle) =>
  dropColumns(db, 'position', 'settled_at', 'settled_locator')
