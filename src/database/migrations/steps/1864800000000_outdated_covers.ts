import { addColumns, dropColumns, type Handle, run } from '#app/database/migrations/statements.ts'

/** An address without its server, which can move. */
const pathOf = (address: string) => `substr(${address}, 8 + instr(substr(${address}, 9), '/'))`
const differs = (column: string) => `${pathOf(`old.${column}`)} is not ${pathOf(`new.${column}`)}`

/**
 * Notes when a server has changed a cover of which this device keeps a copy, whatever code wrote the row. Storyteller's
 * covers have no stored address, and may change with their book.
 */
export async function outdatedCoversUp(db: Handle) {
  await addColumns(db, 'book', { covers_outdated: `text not null default 'false'` })
  await run(
    db,
    `create trigger book_covers_outdated after update of ebook_cover_url, audiobook_cover_url, server_updated_at on book
      for each row when new.server_uuid is not null
        and coalesce(new.ebook_cover_local_path, new.audiobook_cover_local_path) is not null
        and (${differs('ebook_cover_url')} or ${differs('audiobook_cover_url')}
          or (coalesce(new.ebook_cover_url, new.audiobook_cover_url) is null and old.server_updated_at is not new.server_updated_at))
      begin update book set covers_outdated = 'true' where uuid = new.uuid; end`,
  )
}
export async function outdatedCoversDown(db: Handle) {
  await run(db, 'drop trigger book_covers_outdated')
  await dropColumns(db, 'book', 'covers_outdated')
}
