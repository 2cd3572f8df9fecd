/*
 * Adds settings to lists and a position to the books on them, then fills in the built-in list.
 */
import { addColumns, dropColumns, run, type Handle } from '#app/database/migrations/statements.ts'
import { tbrList } from './1785000000000_add_lists_and_fix_statuses.ts'

export async function up(db: Handle) {
  await addColumns(db, 'list', {
    auto_download: 'integer not null default 0',
    icon: 'text',
    color: 'text',
    manual_order: 'integer not null default 0',
    show_on_home: 'integer not null default 1',
  })
  await addColumns(db, 'book_to_list', { position: 'integer not null default 0' })
  // The icon and color are set only while there is no icon. The preference may be stored as true,
  // as the string "true" or as 1, so all three texts count as on. Its name is not unique in the
  // table, so the row with the lowest `rowid` decides. Without a row the subquery is null, the
  // condition does not hold and `auto_download` stays 0.
  await run(
    db,
    `update list set icon = 'bookmark.fill', color = 'gold' where uuid = '${tbrList}' and icon is null`,
    // Formerly a preference
    `update list set auto_download = 1 where uuid = '${tbrList}' and (
      select value from preferences where name = 'autoDownloadTbr' order by rowid limit 1
    ) in ('true', '"true"', '1')`,
  )
}
export async function down(db: Handle) {
  await dropColumns(db, 'book_to_list', 'position')
  await dropColumns(db, 'list', 'show_on_home', 'manual_order', 'color', 'icon', 'auto_download')
}
