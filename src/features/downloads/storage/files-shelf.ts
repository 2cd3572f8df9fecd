import { sql } from 'kysely'
import pLimit from 'p-limit'
import { hasBookStorageInfo } from '#app/core/files/storage-layout.ts'
import { deferUntilSettled } from '#app/core/idle.ts'
import { logger } from '#app/core/logging/logger.ts'
import { fromEveryFormat } from '#app/database/book-formats.ts'
import { decodeHtmlEntities } from '#app/database/books/text.ts'
import { db } from '#app/database/handles.ts'
import { linkingEnabled } from '#app/database/links/linking-mode.ts'
import { registerFilesShelfFlush } from '#app/database/storage/files-shelf-marks.ts'
import { filesShelf } from '#app/platform/storage/files-shelf.ts'
import { keyValues } from '#app/platform/storage/key-value.ts'
import { buildShelfItems, type ShelfRow } from './shelf-items.ts'

/* Shows the downloaded books in the system's file browser, under their authors and titles. */

async function listShelfRows(): Promise<ShelfRow[]> {
  const entryUuid = linkingEnabled()
    ? sql`(select entry_uuid from book_entry where book_entry.book_uuid = download.book_uuid)`
    : sql`download.book_uuid`
  const { rows } = await sql<ShelfRow>`
    select download.book_uuid, format, entry.uuid as entry_uuid, entry.title as entry_title,
      (select creator.name from book_to_creator credit join creator on creator.uuid = credit.creator_uuid
        where credit.book_uuid = entry.uuid
        order by coalesce(credit.role, 'aut') <> 'aut', credit.created_at limit 1) as entry_author
    from (${fromEveryFormat(
      (format) => sql`select book_uuid, ${sql.lit(format)} as format from ${sql.table(format)}
        where download_status = 'DOWNLOADED'`,
    )}) download join book entry on entry.uuid = ${entryUuid}`.execute(db)
  return rows
    .filter(({ bookUuid }) => hasBookStorageInfo(bookUuid))
    .map((row) => ({ ...row, entryTitle: decodeHtmlEntities(row.entryTitle) }))
}

/** Stored from a change until the shelf shows it: the app may close before. */
const CHANGED_KEY = 'filesShelf.changed'
/** Cancels the next rebuild, while one is due. */
let cancel: (() => void) | undefined

async function rebuildFilesShelf(): Promise<void> {
  try {
    const items = buildShelfItems(await listShelfRows())
    await filesShelf.syncFilesShelf(items)
    if (!cancel) await keyValues.remove(CHANGED_KEY)
    logger.info(`[filesShelf] rebuilt from ${items.length} item(s)`)
  } catch (error) {
    logger.warn('[filesShelf] rebuild failed', error)
  }
}

/** For changes just before the page closed. */
export async function finishFilesShelf(): Promise<void> {
  if (await keyValues.get(CHANGED_KEY)) await rebuildFilesShelf()
}

/** Several changes in quick succession cause one update. */
export async function startFilesShelf(): Promise<void> {
  const oneAtATime = pLimit(1)
  const rebuild = () => {
    cancel = undefined
    return oneAtATime(rebuildFilesShelf)
  }
  const schedule = () => {
    if (cancel) cancel()
    else keyValues.set(CHANGED_KEY, 'true').catch(() => {})
    cancel = deferUntilSettled(rebuild, { minDelayMs: 3000 })
  }
  registerFilesShelfFlush(schedule)
  if ((await keyValues.get(CHANGED_KEY)) || (await filesShelf.filesShelfIsStale())) schedule()
}
