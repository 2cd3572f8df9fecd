import { createTable, run, type Handle } from '#app/database/migrations/statements.ts'

const now = `cast((julianday('now') - 2440587.5) * 86400000.0 as integer)`
const places = ['locator', 'timestamp', 'settled_locator', 'settled_at']
const triggers = {
  progress_stamp_position_insert: 'after insert on position for each row',
  progress_stamp_position_delete: 'after delete on position for each row',
  progress_stamp_position_update: `after update of ${places.join(', ')} on position for each row
    when ${places.map((column) => `old.${column} is not new.${column}`).join(' or ')}`,
}
const drops = Object.keys(triggers).map((name) => `drop trigger if exists ${name}`)

/** Adds a stamp that shows when any position last changed. */
export async function progressStampUp(db: Handle) {
  await createTable(db, 'progress_stamp', {
    id: 'integer primary key',
    changed_at: 'integer not null default 0',
  })
  await run(
    db,
    `insert into progress_stamp (id, changed_at) values (1, ${now})`,
    ...drops,
    ...Object.entries(triggers).map(
      ([name, fires]) =>
        `create trigger ${name} ${fires} begin update progress_stamp set changed_at = ${now} where id = 1; end`,
    ),
  )
}
export const progressStampDown = (db: Handle) => run(db, ...drops, 'drop table if exists progress_stamp')
