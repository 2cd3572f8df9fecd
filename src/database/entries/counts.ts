import { sql } from 'kysely'
import { bookIsHiddenFreePatreon, bookIsShow } from '#app/database/books/serials.ts'
import { parseRankedUuids } from '#app/database/books/text.ts'
import { db } from '#app/database/handles.ts'
import { linkingEnabled } from '#app/database/links/linking-mode.ts'
import { entryIsBegun, entryPositionProgress } from '#app/database/positions/entry-positions.ts'
import { sortKeyOf } from '#app/database/sort-key.ts'
import { valueList } from '#app/database/value-list.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { isReplaced } from './copies.ts'
import { libraryEntries } from './library-entries.ts'
import { hasFormat, hasStatus } from './library-filter.ts'

/** A row for each copy of each entry, with its `copyUuid`. */
const entryCopies = () =>
  libraryEntries()
    .leftJoin('bookLink as own', (join) =>
      join.onRef('own.bookUuid', '=', 'book.uuid').on(sql.lit(linkingEnabled())),
    )
    .leftJoin('bookLink as copy', 'copy.groupUuid', 'own.groupUuid')
const copyUuid = sql<string>`coalesce(copy.book_uuid, book.uuid)`

const AUTHOR_SUMMARY_COVER_COUNT = 3

export type AuthorSummary = { uuid: string; name: string; bookCount: number; coverBookUuids: string[] }

/** A row for each author of each copy of each entry. These are the books that the authors' pages have. */
export const creditedAuthors = () =>
  entryCopies()
    .innerJoin('bookToCreator as credit', (join) => join.on('credit.bookUuid', '=', copyUuid))
    .innerJoin('creator', 'creator.uuid', 'credit.creatorUuid')
    .where('credit.role', '=', sql.lit('aut'))
    .where(sql<boolean>`not ${isReplaced('credit.bookUuid', 'authors')}`)
    .where(sql<boolean>`not ${bookIsHiddenFreePatreon()}`)

/** Authors by name: the same name from several sources is one author, with the covers of the newest books. */
export async function getAuthorSummaries(): Promise<AuthorSummary[]> {
  const credits = creditedAuthors()
    .where(sql<boolean>`not ${bookIsShow()}`)
    .select([
      'creator.uuid',
      'creator.name',
      'book.uuid as bookUuid',
      sql<number>`dense_rank() over (partition by creator.name order by book.created_at desc, book.uuid)`.as(
        'rank',
      ),
    ])
  const authors = await db
    .selectFrom(credits.as('credit'))
    .select(({ fn }) => [
      fn.min('uuid').as('uuid'),
      'name',
      fn.count<number>('bookUuid').distinct().as('bookCount'),
      // A book can have several rows of the same name
      sql<string>`group_concat(distinct iif(rank <= ${AUTHOR_SUMMARY_COVER_COUNT}, rank || ':' || book_uuid, null))`.as(
        'newest',
      ),
    ])
    .groupBy('name')
    .orderBy(sortKeyOf(sql`name`))
    .execute()
  return authors.map(({ newest, ...author }) => ({
    ...author,
    coverBookUuids: parseRankedUuids(newest),
  }))
}

export type LibraryCatalogStats = {
  books: number
  authors: number
  audiobooks: number
  ebooks: number
  readalouds: number
  /** Books that are begun and not finished, as on Home. */
  inProgressCandidates: { locator: Locator | null }[]
}
export async function getLibraryCatalogStats(): Promise<LibraryCatalogStats> {
  const [counts, authors, started] = await Promise.all([
    libraryEntries()
      .select(({ fn }) => [
        fn.countAll<number>().as('books'),
        fn.countAll<number>().filterWhere(hasFormat('audiobook')).as('audiobooks'),
        fn.countAll<number>().filterWhere(hasFormat('ebook')).as('ebooks'),
        fn.countAll<number>().filterWhere(hasFormat('readaloud')).as('readalouds'),
      ])
      .executeTakeFirstOrThrow(),
    creditedAuthors()
      .select(({ fn }) => fn.count<number>('creator.name').distinct().as('count'))
      .executeTakeFirstOrThrow(),
    libraryEntries()
      .select(entryPositionProgress().as('progress'))
      .where(sql<boolean>`not ${hasStatus('Completed')}`)
      .where(entryIsBegun())
      .execute(),
  ])
  const inProgressCandidates = started.map(({ progress }) => ({
    locator: progress === null ? null : { href: '', type: '', locations: { totalProgression: progress } },
  }))
  return { ...counts, authors: authors.count, inProgressCandidates }
}

/** How many entries each list has, by its uuid. Lists without any are left out. */
export async function getListBookCounts(): Promise<Map<string, number>> {
  const lists = await entryCopies()
    .innerJoin('bookToList as link', (join) => join.on('link.bookUuid', '=', copyUuid))
    .select(({ fn }) => ['link.listUuid', fn.count<number>('book.uuid').distinct().as('count')])
    .groupBy('link.listUuid')
    .execute()
  return new Map(lists.map(({ listUuid, count }) => [listUuid, count]))
}

export type SeriesMembership = {
  bookUuid: string
  seriesUuid: string
  seriesName: string
  position: number | null
}
/** One membership for each copy in a series, with the uuid of its entry. */
export async function getSeriesMembershipsForBooks(
  entryUuids: readonly string[],
): Promise<SeriesMembership[]> {
  if (!entryUuids.length) return []
  return db
    .selectFrom('bookEntryMember as member')
    .innerJoin('bookToSeries as link', 'link.bookUuid', 'member.memberUuid')
    .innerJoin('series', 'series.uuid', 'link.seriesUuid')
    .select(['member.bookUuid', 'series.uuid as seriesUuid', 'series.name as seriesName', 'link.position'])
    .where('member.bookUuid', 'in', valueList(entryUuids))
    .where(sql<boolean>`not ${isReplaced('link.bookUuid', 'series')}`)
    .execute()
}
