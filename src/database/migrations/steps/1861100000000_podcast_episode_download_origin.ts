import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const podcastEpisodeDownloadOriginUp = (db: Handle) =>
  addColumns(db, 'podcast_episode', { download_origin: 'text' })
export const podcastEpisodeDownloadOriginDown = (db: Handle) =>
  dropColumns(db, 'podcast_episode', 'download_origin')
