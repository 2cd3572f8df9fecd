import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

/** Records whether an index comes from the book's text or from its audio. */
export async function deepViewSourceUp(db: Handle) {
  for (const table of ['deep_view_index', 'entity'])
    await addColumns(db, table, { source: "text not null default 'text'" })
}
export async function deepViewSourceDown(db: Handle) {
  for (const table of ['entity', 'deep_view_index']) await dropColumns(db, table, 'source')
}
