import { type RawBuilder, sql } from 'kysely'
import { isDownloaded } from '#app/database/entries/bookorbit-libraries.ts'
import { db } from '#app/database/handles.ts'
import { type DeletedServer, deleteServer } from '#app/database/servers/servers.ts'
import { deleteLocalBookFiles } from '#app/database/storage/book-files.ts'
import type { DownloadTarget } from '#app/database/storage/download-budget.ts'
import { stopDownload } from './claims.ts'
import { fromEveryFormat } from './queries.ts'

/**
 * Runs `removal`, which deletes those of the books that have no finished download. First ends their downloads and
 * deletes the partial files, which nothing would find later.
 */
export async function endDownloadsFor<Result>(
  bookUuids: RawBuilder<unknown>,
  removal: () => Promise<Result>,
): Promise<Result> {
  const { rows } = await sql<DownloadTarget>`select download.* from (${fromEveryFormat(
    (format) => sql`select book_uuid, ${sql.lit(format)} as format from ${sql.table(format)}
      where download_status <> 'NONE' and book_uuid in ${bookUuids}`,
  )}) download join book on book.uuid = book_uuid where not ${isDownloaded('book')}`.execute(db)
  const result = await removal()
  // Only now: the end of a download starts the next one, which could be another of these
  for (const { bookUuid, format } of rows) await stopDownload(bookUuid, format)
  for (const bookUuid of new Set(rows.map((row) => row.bookUuid))) await deleteLocalBookFiles(bookUuid)
  return result
}

export const deleteServerWithDownloads = (serverUuid: string): Promise<DeletedServer> =>
  endDownloadsFor(sql`(select uuid from book where server_uuid = ${serverUuid})`, () =>
    deleteServer(serverUuid),
  )
