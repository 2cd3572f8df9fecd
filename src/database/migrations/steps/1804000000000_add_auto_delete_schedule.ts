import { createTable, ifMissing, run, times, type Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) =>
  createTable(
    db,
    'auto_delete_schedule',
    {
      book_uuid: 'text primary key not null references book(uuid) on delete cascade',
      due_at: 'integer not null',
      created_at: times.created_at,
    },
    ifMissing,
  )
export const down = (db: Handle) => run(db, 'drop table if exists auto_delete_schedule')
