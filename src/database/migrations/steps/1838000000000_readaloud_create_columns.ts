import { addMissingColumns, type Handle } from '#app/database/migrations/statements.ts'

/** Adds the columns to tables that were created without them. */
export const readaloudCreateColumnsUp = (db: Handle) =>
  addMissingColumns(db, 'readaloud_create_job', {
    stage: 'text',
    queue_position: 'integer',
    paused: 'integer not null default 0',
  })
export const readaloudCreateColumnsDown = async () => {}
