import { type RawBuilder, type SqlBool, sql } from 'kysely'

const bookOrbitServers = sql`(select uuid from server where provider = 'bookorbit_manual')`

/** Whether a format of the `book` row is downloaded. A show may have downloaded episodes while it fetches others. */
export const isDownloaded = (book: string): RawBuilder<SqlBool> => {
  const uuid = sql.ref(`${book}.uuid`)
  return sql`(exists (select 1 from ebook where book_uuid = ${uuid} and download_status = 'DOWNLOADED')
    or exists (select 1 from audiobook where book_uuid = ${uuid} and download_status = 'DOWNLOADED')
    or exists (select 1 from readaloud where book_uuid = ${uuid} and download_status = 'DOWNLOADED')
    or exists (select 1 from podcast_episode where book_uuid = ${uuid} and download_status = 'DOWNLOADED'))`
}

/**
 * Returns the condition for visible books. A BookOrbit server has several libraries, of which the user chooses some.
 * Downloaded books of the others stay. Books of other sources are always visible. `book` names the table or its alias
 * in the query.
 */
export const bookOrbitLibraryVisible = (book: string, includeDownloaded = true): RawBuilder<SqlBool> => {
  const server = sql.ref(`${book}.serverUuid`)
  return sql`((${server} in ${bookOrbitServers}) is not true
    or exists (
      select 1 from bookorbit_book known join server_library library
        on library.server_uuid = known.server_uuid and library.key = cast(known.library_id as text)
      where known.server_uuid = ${server} and known.remote_id = cast(${sql.ref(`${book}.opdsEntryId`)} as integer)
        and library.enabled = 'true')
    or ${includeDownloaded ? isDownloaded(book) : sql`false`})`
}

/** Whether the query's `book` is among those that the library shows of this server. */
export const isShownOf = (serverUuid: string): RawBuilder<SqlBool> =>
  sql`(book.server_uuid = ${serverUuid} and ${bookOrbitLibraryVisible('book')})`
