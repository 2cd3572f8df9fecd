import { run, type Handle } from '#app/database/migrations/statements.ts'

/** A book with files keeps its folder. */
export const nothingDownloaded = ['ebook', 'audiobook', 'readaloud']
  .map(
    (table) =>
      `not exists (select 1 from ${table} where book_uuid = book.uuid and download_status = 'DOWNLOADED')`,
  )
  .join(' and ')

export const up = (db: Handle) =>
  run(
    db,
    `update book set storage_dir = replace(replace(storage_dir, '%', ''), '#', '')
      where (instr(storage_dir, '%') or instr(storage_dir, '#')) and ${nothingDownloaded}`,
  )
export const down = async () => {}
