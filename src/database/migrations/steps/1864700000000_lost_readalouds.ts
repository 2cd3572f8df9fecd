import { type Handle, run } from '#app/database/migrations/statements.ts'

/**
 * Downloaded ebooks and audiobooks that stayed when their server was removed went on naming its readaloud, which no one
 * can provide any more.
 */
export const lostReadaloudsUp = (db: Handle) =>
  run(
    db,
    `delete from readaloud where generated = 'false' and download_status <> 'DOWNLOADED'
      and book_uuid in (select uuid from book
        where server_uuid is null and coalesce(server_book_uuid, opds_entry_id) is not null)
      and book_uuid in (select book_uuid from ebook where download_status = 'DOWNLOADED'
        union all select book_uuid from audiobook where download_status = 'DOWNLOADED')`,
  )
