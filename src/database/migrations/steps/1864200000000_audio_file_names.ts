import { type Handle, run } from '#app/database/migrations/statements.ts'

/**
 * Makes the next sync read all albums again. They were stored under the name of their first file, often a chapter's,
 * which kept them from being linked with their ebooks.
 */
export const audioFileNamesUp = (db: Handle) =>
  run(db, `update server set plex_last_synced_at = null where provider = 'plex_manual'`)
