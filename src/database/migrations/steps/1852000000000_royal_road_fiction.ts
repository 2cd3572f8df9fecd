import { createTable, ifMissing, run, type Handle } from '#app/database/migrations/statements.ts'

export const royalRoadFictionUp = (db: Handle) =>
  createTable(
    db,
    'royal_road_fiction',
    {
      fiction_id: 'text primary key',
      title: 'text not null',
      chapters: "text not null default '[]'",
      opened_chapter_ids: "text not null default '[]'",
      read_through_at: 'integer not null default 0',
      notified_through_at: 'integer not null default 0',
      notify: 'integer not null default 1',
      checked_at: 'integer',
      check_error: 'text',
      added_at: 'integer not null',
    },
    ifMissing,
  )
export const royalRoadFictionDown = (db: Handle) => run(db, 'drop table if exists royal_road_fiction')
