import { createTable, run, times, type Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) =>
  createTable(db, 'narration_job', {
    book_uuid: 'text primary key not null references book(uuid) on delete cascade',
    status: 'text not null',
    engine: 'text not null',
    voice_id: 'text not null',
    chapters_done: 'integer not null default 0',
    chapters_total: 'integer not null default 0',
    error: 'text',
    ...times,
  })
export const down = (db: Handle) => run(db, 'drop table if exists narration_job')
