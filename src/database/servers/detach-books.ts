import { type Kysely, type RawBuilder, sql } from 'kysely'
import { getCoverUrl, KEPT_COVER_SIZES, SHOWN_COVER_SIZES } from '#app/core/cover-addresses.ts'
import {
  getLocalAudioBookCoverUrl,
  getLocalBookCoverUrl,
  storedPath,
} from '#app/core/files/storage-layout.ts'
import { logger } from '#app/core/logging/logger.ts'
import { removeManyBooks } from '#app/database/books/book-removal.ts'
import { noteFormerBooks } from '#app/database/books/former-books.ts'
import { isDownloaded } from '#app/database/entries/bookorbit-libraries.ts'
import { db, inTransaction } from '#app/database/handles.ts'
import type { Database, TableRow, TableRowChange } from '#app/database/schema.ts'
import { ensureBookDirectory } from '#app/database/storage/book-files.ts'
import { valueList } from '#app/database/value-list.ts'
import { cachedFile } from '#app/platform/display/images.ts'
import { files } from '#app/platform/storage/files.ts'
import { forgetServerReadalouds } from './format-rows.ts'

/*
 * Downloaded books stay when their server no longer has them, or is deleted: then they are books of this device. They keep
 * their ids and the user's edits, and belong to the server again as soon as it lists them again.
 */

async function leaveServer(
  handle: Kysely<Database>,
  bookUuids: RawBuilder<string>,
  values: TableRowChange<'book'> = {},
): Promise<void> {
  await noteFormerBooks(handle, bookUuids)
  // Nobody can provide these any more. Of an ebook or audiobook, the user may have the file
  await handle
    .deleteFrom('readaloud')
    .where('bookUuid', 'in', bookUuids)
    .where('generated', '=', 'false')
    .where('downloadStatus', '<>', 'DOWNLOADED')
    .execute()
  await forgetServerReadalouds(handle, bookUuids)
  await handle
    .updateTable('book')
    .set({ ...values, serverUuid: null })
    .where('uuid', 'in', bookUuids)
    .execute()
}
/**
 * People, series and tags that a server no longer names go, and their links with them. Before that: those that only
 * other books have are of this device from now on.
 */
async function releaseNamed(handle: Kysely<Database>, serverUuid: string): Promise<void> {
  for (const [table, links] of [
    ['creator', 'book_to_creator'],
    ['series', 'book_to_series'],
    ['tag', 'book_to_tag'],
  ] as const) {
    const named = sql`select ${sql.ref(`${table}_uuid`)} from ${sql.table(links)}`
    await sql`update ${sql.table(table)} set server_uuid = null
      where server_uuid = ${serverUuid} and uuid in (${named}) and uuid not in (
        ${named} where book_uuid in (select uuid from book where server_uuid = ${serverUuid}))`.execute(
      handle,
    )
  }
}

export async function markRemovedFromServer(bookUuids: readonly string[], serverName: string): Promise<void> {
  if (!bookUuids.length) return
  await db.transaction().execute((handle) =>
    leaveServer(handle, valueList(bookUuids), {
      removedFromServerAt: new Date().toISOString(),
      removedFromServerName: serverName,
    }),
  )
  logger.warn(
    `[BookSync] kept ${bookUuids.length} downloaded book(s) removed from ${serverName} as Local Library: ${bookUuids.join(', ')}`,
  )
}

/** Copies a server's cover from the image cache, which forgets it sooner or later. Null when it isn't there. */
async function keepCover(
  addresses: string[],
  bookUuid: string,
  placeOf: (bookUuid: string) => string,
): Promise<string | null> {
  try {
    const from = (await Promise.all(addresses.map((address) => cachedFile(address)))).find(Boolean)
    if (!from) return null
    const to = placeOf(bookUuid)
    await ensureBookDirectory(bookUuid)
    await files.copyAsync({ from, to })
    return storedPath(to)
  } catch (error) {
    logger.warn('[covers] could not keep the cover of a book that left its server', error)
    return null
  }
}
/** For the books of a Storyteller server, whose covers can no longer be loaded. Those on the device are kept. */
export async function detachBooksFromServer(
  server: Pick<TableRow<'server'>, 'uuid' | 'baseUrl'>,
  bookUuids: readonly string[],
): Promise<void> {
  if (!bookUuids.length) return
  const books = await db
    .selectFrom('book')
    .select(['uuid', 'serverBookUuid', 'serverUpdatedAt', 'ebookCoverLocalPath', 'audiobookCoverLocalPath'])
    .where('uuid', 'in', valueList(bookUuids))
    .execute()
  const covers = await Promise.all(
    books.map(
      async ({ uuid, serverBookUuid, serverUpdatedAt, ebookCoverLocalPath, audiobookCoverLocalPath }) => {
        // Only a server's first sync loads covers in advance. Later books have the cover that a screen has loaded
        const addresses = (format: keyof typeof KEPT_COVER_SIZES) =>
          [{ ...SHOWN_COVER_SIZES[format], version: serverUpdatedAt }, KEPT_COVER_SIZES[format]].map((size) =>
            getCoverUrl(server.baseUrl, serverBookUuid ?? uuid, size),
          )
        const [ebook, audiobook] = await Promise.all([
          ebookCoverLocalPath || keepCover(addresses('ebook'), uuid, getLocalBookCoverUrl),
          audiobookCoverLocalPath || keepCover(addresses('audiobook'), uuid, getLocalAudioBookCoverUrl),
        ])
        return { uuid, ebook, audiobook }
      },
    ),
  )
  await db.transaction().execute(async (transaction) => {
    await leaveServer(transaction, valueList(bookUuids), { ebookCoverUrl: null, audiobookCoverUrl: null })
    await sql`update book set ebook_cover_local_path = cover.value ->> 'ebook',
        audiobook_cover_local_path = cover.value ->> 'audiobook'
      from json_each(${JSON.stringify(covers)}) cover where book.uuid = cover.value ->> 'uuid'`.execute(
      transaction,
    )
    await releaseNamed(transaction, server.uuid)
  })
}

/** Call this before the server is deleted. Returns the uuids of the books that stay. */
export const deleteBooksFromServer = (
  serverUuid: string,
  transaction?: Kysely<Database>,
): Promise<string[]> =>
  inTransaction(transaction, async (handle) => {
    const kept = await handle
      .selectFrom('book')
      .select('uuid')
      .where('serverUuid', '=', serverUuid)
      .where(isDownloaded('book'))
      .execute()
    await removeManyBooks(
      handle,
      sql`(select uuid from book where server_uuid = ${serverUuid} and not ${isDownloaded('book')})`,
    )
    await leaveServer(handle, sql`(select uuid from book where server_uuid = ${serverUuid})`)
    await releaseNamed(handle, serverUuid)
    return kept.map(({ uuid }) => uuid)
  })
