import { createTable, ifMissing, run, times, type Handle } from '#app/database/migrations/statements.ts'

export async function positionHistoryUp(db: Handle) {
  await createTable(
    db,
    'position_history',
    {
      uuid: 'text primary key',
      book_uuid: 'text not null',
      locator: 'text not null',
      started_at: 'integer not null',
      at: 'integer not null',
      source: 'text',
      created_at: times.created_at,
    },
    ifMissing,
  )
  await run(db, 'create index if not exists position_history_book_at on position_history (book_uuid, at)')
}
export const positionHistoryDown = (db: Handle) => run(db, 'drop table if exists position_history')
