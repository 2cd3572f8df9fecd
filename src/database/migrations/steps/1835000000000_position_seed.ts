import { createTable, ifMissing, run, times, type Handle } from '#app/database/migrations/statements.ts'

export const positionSeedUp = (db: Handle) =>
  createTable(
    db,
    'position_seed',
    {
      book_uuid: 'text primary key',
      locator: 'text not null',
      settled_at: 'integer not null',
      from_book_uuid: 'text not null',
      confidence: 'text not null',
      updated_at: times.updated_at,
    },
    ifMissing,
  )
export const positionSeedDown = (db: Handle) => run(db, 'drop table if exists position_seed')
