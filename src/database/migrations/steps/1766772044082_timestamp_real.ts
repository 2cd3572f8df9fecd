/*
 * Rebuilds `position` to turn `timestamp` from integer into real, as SQLite cannot change the type
 * of a column in place.
 */
import { rebuildTable, times, withoutForeignKeys, type Handle } from '#app/database/migrations/statements.ts'

export async function up(db: Handle) {
  await withoutForeignKeys(db)
  await rebuildTable(db, 'position', {
    uuid: 'text primary key not null',
    locator: 'text not null',
    timestamp: 'real not null',
    book_uuid: 'text not null unique references book(uuid) on delete cascade',
    ...times,
  })
}
