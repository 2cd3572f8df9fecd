import { run, type Handle } from '#app/database/migrations/statements.ts'

/** Makes the app read chapters without a start time again. */
export const up = (db: Handle) =>
  run(
    db,
    `update audiobook set chapters_synced_at = null
      where chapters_synced_at is not null and manifest is not null and manifest not like '%#t=%'
      and book_uuid in (
        select book.uuid from book join server on server.uuid = book.server_uuid
        where server.provider = 'plex_manual'
      )`,
  )
export const down = async () => {}
