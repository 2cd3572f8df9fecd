import { run, type Handle } from '#app/database/migrations/statements.ts'

/** Makes the next sync of these servers read every book again, with its missing sizes. */
export const plexAudioFactsBackfillUp = (db: Handle) =>
  run(
    db,
    `update server set plex_last_synced_at = null where provider = 'plex_manual' and exists (
      select 1 from book join audiobook on audiobook.book_uuid = book.uuid
      where book.server_uuid = server.uuid and audiobook.file_size_bytes is null
    )`,
  )
export const plexAudioFactsBackfillDown = async () => {}
