import { type RawBuilder, type SqlBool, sql } from 'kysely'
import { bookIsSerialOrShow, bookIsShow } from '#app/database/books/serials.ts'
import { isShownOf } from '#app/database/entries/bookorbit-libraries.ts'
import { isUsable } from '#app/database/entries/copies.ts'
import { getBooksByUuids, type LibraryEntry } from '#app/database/entries/library-entries.ts'
import {
  hasDownload,
  hasStatus,
  type LibraryFilter,
  libraryFilteredQuery,
} from '#app/database/entries/library-filter.ts'
import { entryAddedAt } from '#app/database/entries/library-index.ts'
import { db } from '#app/database/handles.ts'
import { linkingEnabled } from '#app/database/links/linking-mode.ts'
import { entryIsBegun, entryPositionTimestamp } from '#app/database/positions/entry-positions.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { sortKeyOf, tagKeyOf } from '#app/database/sort-key.ts'
import { valueList } from '#app/database/value-list.ts'
import { entryCompletedAt, finishedWithCopies } from './home-shelves.ts'

/** One server, the books of this device, or with neither the whole library. */
export type SourceShelfScope = { serverUuid?: string; localOnly?: boolean }

type Named = { uuid: string; name: string; count: number }
type Person = Named & { imageUrl: string | null }
export type SourceShelves = {
  continueBooks: LibraryEntry[]
  recentlyAdded: LibraryEntry[]
  finished: LibraryEntry[]
  upNext: LibraryEntry[]
  /** Readalouds that are being made. */
  making: LibraryEntry[]
  /** Serials and shows. */
  feeds: LibraryEntry[]
  series: (Named & { books: LibraryEntry[] })[]
  authors: Person[]
  narrators: Person[]
  genres: Named[]
  counts: { total: number; downloaded: number; reading: number; finished: number }
  /** Bytes. */
  storage: Record<BookFormat, number>
}

const seriesShown = 12
const coversOfSeries = 3
const peopleShown = 12
const genresShown = 16

/** Returns the condition for the books of a source. Only the copy itself matters, not its linked copies. */
function rowInScope({ serverUuid, localOnly }: SourceShelfScope): RawBuilder<SqlBool> {
  if (localOnly) return sql`book.server_uuid is null`
  return serverUuid ? isShownOf(serverUuid) : sql`true`
}
/** The page of a source that is switched off only tells how much of it is on this device. */
const isListed = (scope: SourceShelfScope) => sql<SqlBool>`(${rowInScope(scope)} and ${isUsable('book')})`
const isCompleted = sql<SqlBool>`(book.uuid in ${finishedWithCopies})`
const isBeingRead = () => sql<SqlBool>`(not ${isCompleted} and ${entryIsBegun()})`

/** The first of the entries that match, newest `by` first. */
async function choose(
  filter: LibraryFilter,
  condition: RawBuilder<SqlBool>,
  by: RawBuilder<unknown>,
  limit: number,
): Promise<string[]> {
  const entries = await libraryFilteredQuery(filter)
    .clearSelect()
    .select('book.uuid')
    .where(condition)
    .orderBy(by, 'desc')
    .orderBy('book.createdAt', 'desc')
    .limit(sql.lit(limit))
    .execute()
  return entries.map(({ uuid }) => uuid)
}

const inSeries = (scope: SourceShelfScope) =>
  sql`book_to_series link join book on book.uuid = link.book_uuid where ${isListed(scope)}`

/** The next book of each series of which the reader finished one. */
async function nextInSeries(scope: SourceShelfScope, limit: number): Promise<string[]> {
  const done = sql<{ seriesUuid: string; position: number; at: string }>`(
    select link.series_uuid, max(link.position) as position, max(book.created_at) as at from ${inSeries(scope)}
      and link.position is not null and ${isCompleted}
    group by link.series_uuid order by at desc limit ${sql.lit(2 * limit)})`
  const next = sql<string | null>`(
    select book.uuid from ${inSeries(scope)}
      and link.series_uuid = done.series_uuid and link.position > done.position and not ${isCompleted}
    order by link.position, ${sortKeyOf(sql`book.title`)} limit 1)`
  const books = await db
    .selectFrom(done.as('done'))
    .select(next.as('uuid'))
    .orderBy('done.at', 'desc')
    .execute()
  return books.flatMap(({ uuid }) => uuid ?? []).slice(0, limit)
}

async function readaloudsInWork(scope: SourceShelfScope, limit: number): Promise<string[]> {
  const readalouds = await db
    .selectFrom('readaloud')
    .innerJoin('book', 'book.uuid', 'readaloud.bookUuid')
    .select('book.uuid')
    .where('readaloud.status', 'in', ['PROCESSING', 'QUEUED'])
    .where(isListed(scope))
    .orderBy('readaloud.status')
    .orderBy('readaloud.updatedAt', 'desc')
    .limit(sql.lit(limit))
    .execute()
  return readalouds.map(({ uuid }) => uuid)
}

function newestSeries(scope: SourceShelfScope) {
  const newest = sql<{ seriesUuid: string; count: number; at: string }>`(
    select link.series_uuid, count(distinct book.uuid) as count, max(book.created_at) as at from ${inSeries(scope)}
    group by link.series_uuid order by at desc limit ${sql.lit(seriesShown)})`
  const covers = sql<string[]>`(
    select json_group_array(uuid) from (
      select book.uuid from ${inSeries(scope)} and link.series_uuid = newest.series_uuid
      order by link.position nulls last, ${sortKeyOf(sql`book.title`)} limit ${sql.lit(coversOfSeries)}))`
  return db
    .selectFrom(newest.as('newest'))
    .innerJoin('series', 'series.uuid', 'newest.seriesUuid')
    .select(['series.uuid', 'series.name', 'newest.count', covers.as('covers')])
    .orderBy('newest.at', 'desc')
    .execute()
}

/** The pages of people and genres don't list shows. */
const isNoShow = sql<SqlBool>`not ${bookIsShow()}`

const topCreators = (scope: SourceShelfScope, role: 'aut' | 'nrt'): Promise<Person[]> =>
  db
    .selectFrom('book')
    .innerJoin('bookToCreator as credit', 'credit.bookUuid', 'book.uuid')
    .innerJoin('creator', 'creator.uuid', 'credit.creatorUuid')
    .select(({ fn }) => [
      fn.min('creator.uuid').as('uuid'),
      'creator.name',
      fn.max('creator.imageUrl').as('imageUrl'),
      fn.count<number>('book.uuid').distinct().as('count'),
    ])
    .where('credit.role', '=', role)
    .where(isListed(scope))
    .where(isNoShow)
    .groupBy('creator.name')
    .orderBy('count', 'desc')
    .orderBy(sortKeyOf(sql`creator.name`))
    .limit(sql.lit(peopleShown))
    .execute()

const topGenres = (scope: SourceShelfScope): Promise<Named[]> =>
  db
    .selectFrom('book')
    .innerJoin('bookToTag as link', 'link.bookUuid', 'book.uuid')
    .innerJoin('tag', 'tag.uuid', 'link.tagUuid')
    .select(({ fn }) => [
      // With min(), SQLite takes the name from the same row
      fn.min('tag.uuid').as('uuid'),
      'tag.name',
      fn.count<number>('book.uuid').distinct().as('count'),
    ])
    .where(sql<boolean>`trim(tag.name) <> ''`)
    .where(isListed(scope))
    .where(isNoShow)
    .groupBy(tagKeyOf(sql`tag.name`))
    .orderBy('count', 'desc')
    .orderBy(sortKeyOf(sql`tag.name`))
    .limit(sql.lit(genresShown))
    .execute()

function sourceStorage(scope: SourceShelfScope): Promise<SourceShelves['storage']> {
  const bytesOf = (format: BookFormat) =>
    sql<number>`(select ifnull(sum(file_size_bytes), 0) from ${sql.table(format)} file
      join book on book.uuid = file.book_uuid where file.download_status = 'DOWNLOADED' and ${rowInScope(scope)})`
  return db
    .selectNoFrom([
      bytesOf('ebook').as('ebook'),
      bytesOf('audiobook').as('audiobook'),
      bytesOf('readaloud').as('readaloud'),
    ])
    .executeTakeFirstOrThrow()
}

/** Maps each book to the copy that the library shows for it. */
async function asEntries(bookUuids: readonly string[]): Promise<Map<string, string>> {
  const entries = new Map(bookUuids.map((uuid) => [uuid, uuid]))
  if (!linkingEnabled() || !bookUuids.length) return entries
  const primaries = await db
    .selectFrom('bookEntry')
    .select(['bookUuid', 'entryUuid'])
    .where('bookUuid', 'in', valueList(bookUuids))
    .execute()
  for (const { bookUuid, entryUuid } of primaries) entries.set(bookUuid, entryUuid)
  return entries
}

/** What the page of a source shows. `limit` is the length of a shelf. */
export async function getSourceShelves(scope: SourceShelfScope, limit = 15): Promise<SourceShelves> {
  const books: LibraryFilter = { ...scope, feeds: 'none' }
  const isFinished = hasStatus('Completed')
  const all: LibraryFilter = { ...scope, feeds: 'all' }
  const [
    continueUuids,
    recentlyAdded,
    finished,
    feeds,
    upNextRows,
    makingRows,
    series,
    authors,
    narrators,
    genres,
    storage,
    counts,
  ] = await Promise.all([
    choose(books, isBeingRead(), entryPositionTimestamp(), limit),
    choose(books, sql`true`, entryAddedAt(), limit),
    choose(books, isFinished, entryCompletedAt(), limit),
    choose(all, bookIsSerialOrShow(), entryPositionTimestamp(), limit),
    nextInSeries(scope, limit),
    readaloudsInWork(scope, limit),
    newestSeries(scope),
    topCreators(scope, 'aut'),
    topCreators(scope, 'nrt'),
    topGenres(scope),
    sourceStorage(scope),
    libraryFilteredQuery(books)
      .clearSelect()
      .select(({ fn }) => [
        fn.countAll<number>().as('total'),
        fn.countAll<number>().filterWhere(hasDownload(scope.serverUuid)).as('downloaded'),
        fn.countAll<number>().filterWhere(isBeingRead()).as('reading'),
        fn.countAll<number>().filterWhere(isFinished).as('finished'),
      ])
      .executeTakeFirstOrThrow(),
  ])

  const entries = await asEntries([...upNextRows, ...makingRows, ...series.flatMap(({ covers }) => covers)])
  const entriesOf = (uuids: readonly string[]) => [...new Set(uuids.map((uuid) => entries.get(uuid)!))]
  const upNext = entriesOf(upNextRows).filter((uuid) => !continueUuids.includes(uuid))
  const making = entriesOf(makingRows)
  const shownSeries = series.map(({ covers, ...one }) => ({ ...one, covers: entriesOf(covers) }))

  const shown = [
    continueUuids,
    recentlyAdded,
    finished,
    feeds,
    upNext,
    making,
    ...shownSeries.map(({ covers }) => covers),
  ]
  const rows = await getBooksByUuids([...new Set(shown.flat())], { reader: 'getSourceShelves' })
  const byUuid = new Map(rows.map((row) => [row.uuid, row]))
  const rowsOf = (uuids: readonly string[]) => uuids.flatMap((uuid) => byUuid.get(uuid) ?? [])
  return {
    continueBooks: rowsOf(continueUuids),
    recentlyAdded: rowsOf(recentlyAdded),
    finished: rowsOf(finished),
    upNext: rowsOf(upNext),
    making: rowsOf(making),
    feeds: rowsOf(feeds),
    series: shownSeries.map(({ covers, ...one }) => ({ ...one, books: rowsOf(covers) })),
    authors,
    narrators,
    genres,
    counts,
    storage,
  }
}
