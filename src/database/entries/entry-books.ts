import { sortBy } from 'es-toolkit/array'
import { memoize } from 'es-toolkit/function'
import { expressionBuilder, type SqlBool, sql } from 'kysely'
import { jsonArrayFrom } from 'kysely/helpers/sqlite'
import { isNetworkReachable } from '#app/core/network-policy.ts'
import { asText } from '#app/database/as-text.ts'
import { type BookRow, bookQuery, withDecodedTitle } from '#app/database/books/book-query.ts'
import { bookIsRoyalRoad } from '#app/database/books/serials.ts'
import { entryMemberUuids } from '#app/database/links/entry-members.ts'
import { entryDisplayTitle, entryUuid } from '#app/database/links/entry-name.ts'
import { linkingEnabled } from '#app/database/links/linking-mode.ts'
import type { Bit, Database } from '#app/database/schema.ts'
import { valueList } from '#app/database/value-list.ts'
import { nameOnlyChapter } from '#app/lib/publication/audiobook-profile.ts'
import { bookOrbitLibraryVisible } from './bookorbit-libraries.ts'
import { entryPageCount, isUsable, serversAway } from './copies.ts'

const buildSources = () =>
  jsonArrayFrom(
    expressionBuilder<Database>()
      .selectFrom('book as copy')
      .leftJoin('server', 'server.uuid', 'copy.serverUuid')
      .leftJoin('ebook', 'ebook.bookUuid', 'copy.uuid')
      .leftJoin('audiobook', 'audiobook.bookUuid', 'copy.uuid')
      .leftJoin('readaloud', 'readaloud.bookUuid', 'copy.uuid')
      .leftJoin('bookLink', 'bookLink.bookUuid', 'copy.uuid')
      .select([
        'copy.uuid as bookUuid',
        'copy.createdAt',
        'bookLink.preferredFormats',
        'server.preferredFormats as serverPreferredFormats',
        'copy.serverUuid',
        sql<Bit>`${bookIsRoyalRoad('copy')}`.as('isRoyalRoad'),
        'server.name as serverName',
        'server.provider',
        'server.color as serverColor',
        sql<Bit | null>`copy.server_uuid in ${serversAway()}`.as('isAway'),
        'ebook.downloadStatus as ebookDownloadStatus',
        'audiobook.downloadStatus as audiobookDownloadStatus',
        'readaloud.downloadStatus as readaloudDownloadStatus',
        'ebook.downloadProgress as ebookDownloadProgress',
        'audiobook.downloadProgress as audiobookDownloadProgress',
        'readaloud.downloadProgress as readaloudDownloadProgress',
        'ebook.downloadLastError as ebookLastError',
        'audiobook.downloadLastError as audiobookLastError',
        'readaloud.downloadLastError as readaloudLastError',
        'ebook.fileSizeBytes as ebookSizeBytes',
        'audiobook.fileSizeBytes as audiobookSizeBytes',
        'audiobook.durationSeconds as audiobookDurationSeconds',
        'readaloud.status as readaloudStatus',
        'readaloud.generated as readaloudGenerated',
        'readaloud.serverStatus as readaloudServerStatus',
        // Only manifests of recordings are searched: those of servers are long
        sql<Bit | null>`case readaloud.generated when 'true'
          then json_type(readaloud.audio_manifest, '$.metadata.unfinished') is not null end`.as(
          'readaloudUnfinished',
        ),
        'ebook.sourceFilename as ebookSourceFilename',
        'audiobook.sourceFilename as audiobookSourceFilename',
        'readaloud.sourceFilename as readaloudSourceFilename',
        'readaloud.fileSizeBytes as readaloudSizeBytes',
        'readaloud.durationSeconds as readaloudDurationSeconds',
        'copy.serverBookUuid',
        'copy.opdsEntryId',
        'copy.serverUpdatedAt',
        'copy.ebookCoverUrl',
        'copy.audiobookCoverUrl',
        'copy.ebookCoverLocalPath',
        'copy.audiobookCoverLocalPath',
        'server.baseUrl as serverBaseUrl',
        'server.provider as serverProvider',
      ])
      .where('copy.uuid', 'in', entryMemberUuids())
      .where(isUsable('copy'))
      .where(bookOrbitLibraryVisible('copy'))
      // In the order in which they came to this device, so that a copy that arrives later takes no format over
      .orderBy(sql`copy.rowid`),
  )
/** Built once for each linking mode, on which the entry's members depend, and once for the time without a network. */
const sourcesOf = memoize((_dependsOn: string) => asText(buildSources()))
/** The copies of the query's `book` that can be read or fetched, itself included. */
export const entrySources = () => sourcesOf(`${linkingEnabled()} ${isNetworkReachable()}`)

/** One copy of a book, with its source and the state of its formats. */
export type EntrySource = ReturnType<typeof entrySources>['expressionType'] extends
  | (infer Source)[]
  | undefined
  ? Source
  : never
export type EntryBook = BookRow & { sources: EntrySource[] }

/** With a plain `=`, SQLite would prepare these long statements anew at each run, which takes longer than running them. */
const isBook = (uuid: string) => sql<SqlBool>`book.uuid in ${valueList([uuid])}`

/** The book as it is, with its copies. */
export async function getBook(uuid: string): Promise<EntryBook | null> {
  const row = await bookQuery({ reader: 'getBook' })
    .select(entrySources().as('sources'))
    .where(isBook(uuid))
    .executeTakeFirst()
  return row ? withDecodedTitle(row) : null
}
/** A copy as screens show it: under the name that its entry has in the library, whatever its own title is. */
export type ShownBook = EntryBook & { entryUuid: string; entryPageCount: number | null }

/** Returns a copy for its page, the player and the reader. Missing values are taken from the entry's other copies. */
export async function getEntryBook(uuid: string): Promise<ShownBook | null> {
  const row = await bookQuery({ donorFill: true, reader: 'getEntryBook' })
    .select([
      entrySources().as('sources'),
      entryPageCount().as('entryPageCount'),
      entryUuid().as('entryUuid'),
      entryDisplayTitle().as('entryTitle'),
    ])
    .where(isBook(uuid))
    .executeTakeFirst()
  if (!row) return null
  const { entryTitle: title, ...book } = row
  // What this copy lacks is taken from the one that the library shows, if that has it
  const sources = sortBy(book.sources, [({ bookUuid }) => bookUuid !== book.entryUuid])
  const shown = withDecodedTitle({ ...book, title, sources })
  const { audiobook } = shown
  if (audiobook?.manifest) audiobook.manifest = nameOnlyChapter(audiobook.manifest, shown.title)
  return shown
}
