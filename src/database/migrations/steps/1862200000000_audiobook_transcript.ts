import { createTable, run, times, type Handle } from '#app/database/migrations/statements.ts'

export const audiobookTranscriptUp = (db: Handle) =>
  createTable(db, 'audiobook_transcript', {
    book_uuid: 'text primary key not null references book(uuid) on delete cascade',
    status: 'text not null',
    origin: 'text not null',
    chunks_stored: 'integer not null default 0',
    chunks_total: 'integer not null default 0',
    error: 'text',
    completed_at: 'text',
    ...times,
  })
export const audiobookTranscriptDown = (db: Handle) => run(db, 'drop table if exists audiobook_transcript')
