/*
 * Renames three statuses by their exact names and leaves others alone.
 */
import { run, type Handle } from '#app/database/migrations/statements.ts'

const rename = (from: string, to: string) => `update status set name = '${to}' where name = '${from}'`

/**
 * No new name is also an old one, so a row is renamed at most once, whatever the order.
 */
export const up = (db: Handle) =>
  run(db, rename('To read', 'Unread'), rename('Reading', 'TBR'), rename('Read', 'Completed'))
export const down = (db: Handle) =>
  run(db, rename('Unread', 'To read'), rename('TBR', 'Reading'), rename('Completed', 'Read'))
