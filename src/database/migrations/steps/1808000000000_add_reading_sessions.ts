import { createTable, run, times, type Handle } from '#app/database/migrations/statements.ts'

export async function up(db: Handle) {
  await createTable(db, 'reading_session', {
    uuid: 'text primary key',
    // No reference: sessions outlive their book
    book_uuid: 'text not null',
    format: 'text not null',
    started_at: 'integer not null',
    ended_at: 'integer not null',
    seconds: 'real not null default 0',
    avg_speed: 'real',
    ...times,
  })
  await run(
    db,
    'create index reading_session_started_at on reading_session (started_at)',
    'create index reading_session_book_uuid on reading_session (book_uuid)',
  )
}
export const down = (db: Handle) => run(db, 'drop table if exists reading_session')
