import { createTable, run, type Handle } from '#app/database/migrations/statements.ts'

/** Adds podcasts. A show is a book whose audio consists of episodes. */
export async function podcastsUp(db: Handle) {
  await createTable(
    db,
    'podcast',
    {
      book_uuid: 'text primary key references book(uuid) on delete cascade',
      source: 'text not null',
      feed_url: 'text',
      show_type: "text not null default 'episodic'",
      explicit: 'integer not null default 0',
      episodes_stamp: 'text',
      episode_count: 'integer not null default 0',
      unplayed_count: 'integer not null default 0',
      latest_published_at: 'integer',
      latest_new_at: 'integer',
      added_at: 'integer not null',
      updated_at: 'integer not null',
    },
    (table) => table.ifNotExists(),
  )
  await createTable(
    db,
    'podcast_episode',
    {
      book_uuid: 'text not null references book(uuid) on delete cascade',
      episode_id: 'text not null',
      guid: 'text',
      title: 'text not null',
      description: 'text',
      published_at: 'integer',
      season: 'text',
      episode_number: 'text',
      episode_type: 'text',
      duration_seconds: 'real not null default 0',
      size_bytes: 'integer',
      mime_type: "text not null default 'audio/mpeg'",
      audio_url: 'text not null',
      local_filename: 'text not null',
      chapters: "text not null default '[]'",
      sort_index: 'integer not null default 0',
      added_at: 'integer not null',
      position_seconds: 'real not null default 0',
      finished_at: 'integer',
      last_played_at: 'integer',
      download_status: "text not null default 'NONE'",
    },
    (table) => table.ifNotExists().addPrimaryKeyConstraint('podcast_episode_pk', ['book_uuid', 'episode_id']),
  )
  await run(
    db,
    'create index if not exists podcast_episode_order_idx on podcast_episode (book_uuid, sort_index)',
    'create index if not exists podcast_latest_new_idx on podcast (latest_new_at)',
  )
}
export const podcastsDown = (db: Handle) =>
  run(db, 'drop table if exists podcast_episode', 'drop table if exists podcast')
