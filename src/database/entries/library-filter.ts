import { type RawBuilder, type SqlBool, sql } from 'kysely'
import { BOOK_FORMATS } from '#app/database/book-formats.ts'
import { bookIsHiddenFreePatreon, bookIsSerialOrShow, bookIsShow } from '#app/database/books/serials.ts'
import { hasMember, hasMemberIn } from '#app/database/links/entry-members.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { tagKeyOf } from '#app/database/sort-key.ts'
import { valueList } from '#app/database/value-list.ts'
import { isShownOf } from './bookorbit-libraries.ts'
import { isReplaced, isUsable } from './copies.ts'
import { libraryBookQuery, libraryEntries } from './library-entries.ts'

export type LibraryRelation = {
  kind: 'tag' | 'series' | 'list' | 'author' | 'narrator'
  uuid: string
  /** Rows of other sources for the same series. */
  seriesUuids?: readonly string[]
}

/** Which entries to list, and in which order. Fields that aren't given restrict nothing. */
export type LibraryFilter = {
  formats?: readonly BookFormat[]
  /** "or": one of the formats is enough. */
  formatMode?: 'or' | 'and'
  /** "all", "downloaded", or anything else for what isn't. */
  download?: string
  /** "server": only downloads from `serverUuid` count. */
  downloadScope?: 'entry' | 'server'
  /** "all", "finished", "reading", or anything else for what is neither. */
  status?: string
  serverUuid?: string | null
  /** Only books of this device. */
  localOnly?: boolean
  relation?: LibraryRelation | null
  /** "none" leaves out serials and shows, "serials" shows alone. */
  feeds?: string
  /** "rows": every copy counts, not every entry. */
  collapse?: 'rows'
  /** "title", "author" or "recent". */
  sortBy?: string
  sortDirection?: 'asc' | 'desc'
  /** The words of a search. */
  terms?: readonly string[]
}

const all = (conditions: readonly RawBuilder<SqlBool>[]) =>
  sql<SqlBool>`(${sql.join(conditions, sql` and `)})`
const any = (conditions: readonly RawBuilder<SqlBool>[]) => sql<SqlBool>`(${sql.join(conditions, sql` or `)})`
/** A plain `not` is slower: for each book, it searches the list of an `in` again for a null. */
const not = (condition: RawBuilder<SqlBool>) => sql<SqlBool>`(${condition}) is not true`

/** For the query's own `book`; null for no restriction. */
function feedScopeClause(feeds: string | undefined): RawBuilder<SqlBool> | null {
  if (feeds === 'none') return not(bookIsSerialOrShow())
  if (feeds === 'serials') return all([not(bookIsShow()), not(bookIsHiddenFreePatreon())])
  return null
}

/** The library doesn't show these copies, even if they are on this device. */
const switchedOff = sql`(select uuid from book
  where server_uuid in (select uuid from server where enabled <> 'true'))`
const booksOf = (serverUuid: string) =>
  sql`(select uuid from book where ${isShownOf(serverUuid)} and ${isUsable('book')})`

/**
 * Readalouds that only this device has made don't count: they come with the formats they were made from. Their row also tells
 * whether the server has one.
 */
const offers = (bookUuid: RawBuilder<unknown>, format: BookFormat) =>
  sql<SqlBool>`exists (select 1 from ${sql.table(format)} where book_uuid = ${bookUuid}
    ${format === 'readaloud' ? sql`and status = 'ALIGNED' and (generated <> 'true' or server_status = 'ALIGNED')` : sql``})`
/** Whether the `book` itself has these formats, whatever its copies have. */
export const hasOwnFormat = (formats: readonly BookFormat[] = []): RawBuilder<SqlBool> =>
  formats.length ? any(formats.map((format) => offers(sql`book.uuid`, format))) : sql`true`

/** Whether some copy, of this server if one is given, has the format. */
export function hasFormat(format: BookFormat, serverUuid: string | null = null): RawBuilder<SqlBool> {
  const offered = hasMember((uuid) =>
    all([
      offers(uuid, format),
      sql`${uuid} not in ${switchedOff}`,
      ...(serverUuid ? [sql<SqlBool>`${uuid} in ${booksOf(serverUuid)}`] : []),
    ]),
  )
  return format === 'audiobook'
    ? all([offered, not(hasMemberIn(sql`(select book_uuid from podcast)`))])
    : offered
}

/**
 * Whether some copy, of this server if one is given, has a format on this device. A show has its downloaded episodes
 * while another one is requested.
 */
export function hasDownload(serverUuid: string | null = null): RawBuilder<SqlBool> {
  const from = (format: BookFormat) =>
    sql`select book_uuid from ${sql.table(format)} where download_status = 'DOWNLOADED'`
  const shows = sql`select book_uuid from audiobook show
    where download_status in ('QUEUED', 'DOWNLOADING', 'PAUSED', 'ERROR')
      and exists (select 1 from podcast_episode where book_uuid = show.book_uuid and download_status = 'DOWNLOADED')`
  // With a limit, the database asks once which books count, and not for each table
  return hasMemberIn(sql`(select book_uuid from (${sql.join([...BOOK_FORMATS.map(from), shows], sql` union all `)} limit -1)
    where book_uuid ${serverUuid ? sql`in ${booksOf(serverUuid)}` : sql`not in ${switchedOff}`})`)
}

/** Whether some copy has a status of these names. */
export const hasStatus = (...names: string[]): RawBuilder<SqlBool> =>
  hasMemberIn(sql`(select book_uuid from book_to_status
    where status_uuid in (select uuid from status where name in (${sql.join(names)})))`)
function isRead(status: string): RawBuilder<SqlBool> {
  if (status === 'finished') return hasStatus('Completed')
  if (status === 'reading') return all([hasStatus('Reading'), not(hasStatus('Completed'))])
  return not(hasStatus('Reading', 'Completed'))
}

/** The series of a page with the rows that other sources have for it. */
export const relationSeriesUuids = ({ uuid, seriesUuids = [] }: LibraryRelation): string[] => [
  ...new Set([uuid, ...seriesUuids]),
]
function isRelated(relation: LibraryRelation): RawBuilder<SqlBool> {
  const { kind, uuid } = relation
  if (kind === 'tag')
    return hasMemberIn(sql`(select book_uuid from book_to_tag where not ${isReplaced('bookUuid', 'tags')} and tag_uuid in (
      select uuid from tag where ${tagKeyOf(sql`name`)} =
        (select ${tagKeyOf(sql`name`)} from tag where uuid = ${uuid})))`)
  if (kind === 'list') return hasMemberIn(sql`(select book_uuid from book_to_list where list_uuid = ${uuid})`)
  if (kind === 'series')
    return hasMemberIn(sql`(select book_uuid from book_to_series
      where series_uuid in ${valueList(relationSeriesUuids(relation))} and not ${isReplaced('bookUuid', 'series')})`)
  // Each source has a row of its own for the same person
  return hasMemberIn(sql`(select credit.book_uuid from book_to_creator credit
    where credit.role = ${kind === 'author' ? 'aut' : 'nrt'} and not ${isReplaced('credit.bookUuid', `${kind}s`)}
      and credit.creator_uuid in (
      select uuid from creator where name = (select name from creator where uuid = ${uuid})))`)
}

/** The matching entries without columns, or with `collapse: 'rows'` the matching books with theirs. */
export function libraryFilteredQuery(filter: LibraryFilter = {}) {
  const { formats = [], formatMode, download = 'all', downloadScope, status = 'all', localOnly } = filter
  const serverUuid = filter.serverUuid ?? null
  const books: ReturnType<typeof libraryEntries> =
    filter.collapse === 'rows' ? libraryBookQuery({ reader: 'libraryFilteredQuery' }) : libraryEntries()
  // The database checks them in this order: first what leaves few books, and formats last, which take longest
  const conditions = [feedScopeClause(filter.feeds)]
  if (download !== 'all') {
    const downloaded = hasDownload(downloadScope === 'server' ? serverUuid : null)
    conditions.push(download === 'downloaded' ? downloaded : not(downloaded))
  }
  if (status !== 'all') conditions.push(isRead(status))
  if (serverUuid) conditions.push(hasMemberIn(booksOf(serverUuid)))
  if (localOnly) conditions.push(sql`book.server_uuid is null`)
  if (filter.relation) conditions.push(isRelated(filter.relation))
  if (formats.length)
    conditions.push(
      (formatMode === 'and' ? all : any)(formats.map((format) => hasFormat(format, serverUuid))),
    )
  return conditions.reduce((query, condition) => (condition ? query.where(condition) : query), books)
}
