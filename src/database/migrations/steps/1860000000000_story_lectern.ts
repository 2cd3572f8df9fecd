import { createTable, ifMissing, run, type Handle } from '#app/database/migrations/statements.ts'

const writtenAt = { created_at: 'integer not null', updated_at: 'integer not null' }

export async function storyLecternUp(db: Handle) {
  await createTable(
    db,
    'universe',
    { uuid: 'text primary key', name: 'text not null', ...writtenAt },
    ifMissing,
  )
  await createTable(
    db,
    'universe_series',
    {
      series_key: 'text primary key',
      universe_uuid: 'text not null references universe(uuid) on delete cascade',
      position: 'integer not null default 0',
      created_at: 'integer not null',
    },
    ifMissing,
  )
  await run(
    db,
    'create index if not exists universe_series_universe_idx on universe_series (universe_uuid, position)',
  )
  await createTable(
    db,
    'story_recap',
    {
      series_key: 'text primary key',
      entry_uuid: 'text not null',
      scope: 'text not null',
      chapter_index: 'integer',
      payload: 'text not null',
      inputs_stamp: 'text not null',
      ...writtenAt,
    },
    ifMissing,
  )
}
export const storyLecternDown = (db: Handle) =>
  run(
    db,
    'drop table if exists story_recap',
    'drop index if exists universe_series_universe_idx',
    'drop table if exists universe_series',
    'drop table if exists universe',
  )
