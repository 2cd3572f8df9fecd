import { type Handle, run } from '#app/database/migrations/statements.ts'

const SOURCES = { ebook: 'text', readaloud: 'text', audiobook: 'audio' }
const nameOf = (table: string) => `${table}_file_replaced`

/** Deletes what Deep View found in a file when its server's book is downloaded again and is another file now. */
export async function replacedFilesUp(db: Handle) {
  for (const [table, source] of Object.entries(SOURCES)) {
    const found = `book_uuid = new.book_uuid and source = '${source}'`
    await run(
      db,
      `create trigger ${nameOf(table)} after update of downloaded_bytes on ${table} for each row
        when old.downloaded_bytes <> new.downloaded_bytes
        begin
          delete from entity_occurrence where entity_uuid in (select uuid from entity where ${found});
          delete from entity where ${found};
          delete from deep_view_index where ${found};
        end`,
    )
  }
}
export const replacedFilesDown = (db: Handle) =>
  run(db, ...Object.keys(SOURCES).map((table) => `drop trigger ${nameOf(table)}`))
