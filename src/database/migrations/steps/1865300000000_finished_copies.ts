import {
  addMissingColumns,
  dropColumns,
  type Handle,
  run,
  updateTrigger,
} from '#app/database/migrations/statements.ts'

/**
 * Notes with which copies a book was finished, for auto-delete. Until now, that was told by when imports were added and
 * linked, and by a list of the downloads that stay until they are finished again.
 */
export async function finishedCopiesUp(db: Handle) {
  await addMissingColumns(db, 'book_to_status', { own_status_uuid: 'text' })
  const staying = 'from auto_delete_schedule where due_at = 9007199254740991'
  await run(
    db,
    // It would renew the time that can count as that of the status
    'drop trigger book_to_status_trigger',
    `update book_to_status as held set own_status_uuid = status_uuid
      from book left join book_link on book_link.book_uuid = book.uuid
      where book.uuid = held.book_uuid and status_uuid in (select uuid from status where name = 'Completed')
        and held.book_uuid not in (select book_uuid ${staying})
        and (server_uuid is not null or set_at >= 1000 * max(unixepoch(book.created_at),
          ifnull(unixepoch(book_link.created_at), 0)))`,
    updateTrigger('book_to_status'),
    `delete ${staying}`,
  )
}
export const finishedCopiesDown = (db: Handle) => dropColumns(db, 'book_to_status', 'own_status_uuid')
