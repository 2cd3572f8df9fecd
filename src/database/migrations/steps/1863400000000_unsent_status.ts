import { addMissingColumns, dropColumns, type Handle, run } from '#app/database/migrations/statements.ts'

/** Adds the status that the book's server had when the user set another one, until that has been sent. */
export async function unsentStatusUp(db: Handle) {
  await addMissingColumns(db, 'book_to_status', { server_status_uuid: 'text' })
  await run(
    db,
    `create trigger if not exists book_to_status_unsent after update of dirty on book_to_status for each row
      when old.dirty = 'false' and new.dirty <> 'false'
      begin update book_to_status set server_status_uuid = old.status_uuid where uuid = old.uuid; end`,
  )
}
export async function unsentStatusDown(db: Handle) {
  await run(db, 'drop trigger if exists book_to_status_unsent')
  await dropColumns(db, 'book_to_status', 'server_status_uuid')
}
