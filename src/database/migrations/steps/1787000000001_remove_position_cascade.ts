import { rebuildTable, times, withoutForeignKeys, type Handle } from '#app/database/migrations/statements.ts'

async function rebuildPositionTable(db: Handle, onDelete: 'no action' | 'cascade') {
  await withoutForeignKeys(db)
  await rebuildTable(db, 'position', {
    uuid: 'text primary key not null',
    locator: 'text not null',
    timestamp: 'integer not null',
    book_uuid: `text not null unique references book(uuid) on delete ${onDelete}`,
    ...times,
  })
}

/**
 * Positions are no longer deleted automatically with their book: the code that deletes a book must delete its position
 * first.
 */
export const up = (db: Handle) => rebuildPositionTable(db, 'no action')
export const down = (db: Handle) => rebuildPositionTable(db, 'cascade')
