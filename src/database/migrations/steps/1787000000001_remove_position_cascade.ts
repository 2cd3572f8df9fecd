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

/** A reader's place never vanishes along with a book: who deletes the book deletes it first. */
export const up = (db: Handle) => rebuildPositionTable(db, 'no action')
export const down = (db: Handle) => rebuildPositionTable(db, 'cascade')
