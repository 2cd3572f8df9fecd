import { type RawBuilder, sql } from 'kysely'
import { logger } from '#app/core/logger.ts'
import { db } from '../handles.ts'
import { listed } from '../value-list.ts'
import { leastOfCopies } from './entry-members.ts'
import { type LibraryFilter, libraryFilteredQuery, relationSeriesUuids } from './library-filter.ts'

/** An entry in its place. The letter is where an alphabetical list finds it, "#" for all that isn't A to Z. */
export type LibraryIndexRow = {
  uuid: string
  letter: string
  /** Only on the page of a series. */
  seriesPosition?: number | null
}

export async function getLibraryBookCount(filter: LibraryFilter = {}): Promise<number> {
  const { count } = await libraryFilteredQuery(filter)
    .select(({ fn }) => fn.countAll<number>().as('count'))
    .executeTakeFirstOrThrow()
  return count
}

/** When its first copy came. */
export const entryAddedAt = (): RawBuilder<string> =>
  leastOfCopies(
    (bookUuid) => sql`(select copy.created_at from book copy where copy.uuid = ${bookUuid})`,
    sql`book.created_at`,
  )

/** The first of the authors of all copies. */
const author = () =>
  leastOfCopies<string | null>(
    (bookUuid) => sql`(
      select min(creator.name) from book_to_creator credit join creator on creator.uuid = credit.creator_uuid
      where credit.book_uuid = ${bookUuid} and credit.role = 'aut')`,
  )

function letterOf(text: RawBuilder<string | null>) {
  const first = sql<string>`upper(substr(trim(${text}), 1, 1))`
  return sql<string>`iif(${first} between 'A' and 'Z', ${first}, '#')`
}
const byTitle = sql`title collate nocase`

/** The matching entries in the order in which they are shown. Their rows are read once they are seen. */
export async function getLibraryBookIndex(filter: LibraryFilter = {}): Promise<LibraryIndexRow[]> {
  const { relation, formats, sortBy, sortDirection = sortBy === 'recent' ? 'desc' : 'asc' } = filter
  const entries = libraryFilteredQuery(filter).select('book.uuid')
  const lettered = entries.select(letterOf(sql`title`).as('letter'))

  if (relation?.kind === 'list' && !sortBy) {
    const inList = sql`book_to_list link join list on list.uuid = link.list_uuid
      where link.book_uuid = book.uuid and link.list_uuid = ${relation.uuid}`
    return lettered
      .orderBy(sql`(select iif(list.manual_order = 1, link.position, null) from ${inList})`)
      .orderBy(sql`(select link.created_at from ${inList})`, 'desc')
      .execute()
  }
  if (relation?.kind === 'series' && !sortBy) {
    const series = listed(relationSeriesUuids(relation))
    const position = leastOfCopies<number | null>(
      (bookUuid) => sql`(select min(position) from book_to_series
        where book_uuid = ${bookUuid} and series_uuid in ${series})`,
    )
    return lettered
      .select(position.as('seriesPosition'))
      .orderBy('seriesPosition', (order) => order.asc().nullsLast())
      .orderBy(byTitle)
      .execute()
  }
  const sorted =
    sortBy === 'author'
      ? db
          // materialized: the letter and the order would each look for the author again
          .with(
            (entry) => entry('entry').materialized(),
            () => entries.select(['book.title', author().as('author')]),
          )
          .selectFrom('entry')
          .select(['uuid', letterOf(sql`author`).as('letter')])
          .orderBy(sql`author collate nocase`, sortDirection)
          .orderBy(byTitle, sortDirection)
      : lettered.orderBy(sortBy === 'recent' ? entryAddedAt() : byTitle, sortDirection)
  const rows = await sorted.execute()
  if (formats?.includes('readaloud')) void noteReadaloudFilterSample(rows.slice(0, 5).map(({ uuid }) => uuid))
  return rows
}

/** Helps when a reader asks why a readaloud is missing among them. */
export async function noteReadaloudFilterSample(bookUuids: readonly string[]): Promise<void> {
  if (!bookUuids.length) return
  try {
    const readalouds = await db
      .selectFrom('bookEntryMember')
      .innerJoin('book', 'book.uuid', 'bookEntryMember.bookUuid')
      .innerJoin('readaloud', 'readaloud.bookUuid', 'bookEntryMember.memberUuid')
      .select(['book.title', 'readaloud.status', 'readaloud.generated', 'readaloud.downloadStatus'])
      .where('book.uuid', 'in', listed(bookUuids))
      .execute()
    const items = readalouds.map(
      (row) => `${row.title.slice(0, 24)} (${row.status}, made=${row.generated}, ${row.downloadStatus})`,
    )
    logger.info(`[library] Readaloud filter sample: ${items.join('; ')}`)
  } catch {
    // the list itself doesn't depend on it
  }
}
