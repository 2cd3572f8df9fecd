import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

const columns = { book_uuid: 'text', author: 'text', cover_url: 'text', toc_loaded_at: 'integer' }

export const royalRoadBookUp = (db: Handle) => addColumns(db, 'royal_road_fiction', columns)
export const royalRoadBookDown = (db: Handle) =>
  dropColumns(db, 'royal_road_fiction', ...Object.keys(columns))
