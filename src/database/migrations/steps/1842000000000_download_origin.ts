import { addColumns, dropColumns, run, type Handle } from '#app/database/migrations/statements.ts'

const tables = ['audiobook', 'ebook', 'readaloud']

/** Makes the database record when a file was downloaded, whatever code wrote the row. */
export async function downloadOriginUp(db: Handle) {
  for (const table of tables) {
    await addColumns(db, table, { download_origin: 'text', downloaded_at: 'real' })
    await run(
      db,
      `create trigger ${table}_downloaded_at after update of download_status on ${table} for each row
        when new.download_status = 'DOWNLOADED' and old.download_status is not 'DOWNLOADED'
        begin
          update ${table} set downloaded_at = cast((julianday('now') - 2440587.5) * 86400000 as integer)
          where uuid = old.uuid;
        end`,
      `create trigger ${table}_download_cleared after update of download_status on ${table} for each row
        when new.download_status = 'NONE'
        begin update ${table} set download_origin = null, downloaded_at = null where uuid = old.uuid; end`,
    )
  }
}
export async function downloadOriginDown(db: Handle) {
  for (const table of tables) {
    await run(
      db,
      `drop trigger if exists ${table}_downloaded_at`,
      `drop trigger if exists ${table}_download_cleared`,
    )
    await dropColumns(db, table, 'download_origin', 'downloaded_at')
  }
}
