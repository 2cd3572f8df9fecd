import { memoize } from 'es-toolkit/function'
import { type RawBuilder, type SqlBool, sql } from 'kysely'
import { logger } from '#app/core/logging/logger.ts'
import { letterForName } from '#app/database/books/text.ts'
import { db } from '#app/database/handles.ts'
import { entryMemberUuids, leastOfCopies } from '#app/database/links/entry-members.ts'
import { sortKeyOf } from '#app/database/sort-key.ts'
import { valueList } from '#app/database/value-list.ts'
import { OPENING_MARKS } from '#app/lib/text/comparable-text.ts'
import { isReplaced } from './copies.ts'
import { type LibraryFilter, libraryFilteredQuery, relationSeriesUuids } from './library-filter.ts'

/** An entry in its place. The letter is where an alphabetical list finds it: see `letterForName`. */
export type LibraryIndexRow = {
  uuid: string
  letter: string
  /** Only on the page of a series. */
  seriesPosition?: number | null
}

export async function getLibraryBookCount(filter: LibraryFilter = {}): Promise<number> {
  const { count } = await libraryFilteredQuery(filter)
    .clearSelect()
    .select(({ fn }) => fn.countAll<number>().as('count'))
    .executeTakeFirstOrThrow()
  return count
}

/** When the entry's first copy was added. */
export const entryAddedAt = (): RawBuilder<string> =>
  leastOfCopies((book) => sql.ref<string>(`${book}.createdAt`))

/**
 * The text's first character, as a number: that way 10,000 rows are made and sent a tenth faster. Most begin with a plain
 * letter, and needn't be searched for marks.
 */
const initialOf = (text: RawBuilder<string | null>) =>
  sql<number | null>`unicode(iif(${text} between 'A' and '{', ${text}, ltrim(${text}, ${OPENING_MARKS})))`.as(
    'initial',
  )
const letterOf = memoize((initial: number | null) =>
  letterForName(initial ? String.fromCodePoint(initial) : ''),
)
const lettered = (rows: readonly { uuid: string; initial: number | null }[]): LibraryIndexRow[] =>
  rows.map(({ uuid, initial }) => ({ uuid, letter: letterOf(initial) }))
const byTitle = sortKeyOf(sql`title`)

/** Most linked copies name the same author, and a search through the copies of each book takes longest. */
const hasOtherAuthors = sql<SqlBool>`book.uuid in (select book_uuid from book_link where group_uuid in (
  select group_uuid from book_link link join book copy on copy.uuid = link.book_uuid group by group_uuid
  having min(coalesce(copy.first_author, '')) <> max(coalesce(copy.first_author, ''))))`

/** The first author of all copies, without those whose authors the entry doesn't show. */
const entryAuthor = () =>
  leastOfCopies<string | null>(
    () => sql`iif(${isReplaced('copy.uuid', 'authors')}, null, copy.first_author)`,
    sql`book.first_author`,
    hasOtherAuthors,
  )

function byAuthor(entries: ReturnType<typeof libraryFilteredQuery>, direction: 'asc' | 'desc') {
  // With an offset, the database looks up each name once, not for the letter and again for the order
  const named = entries
    .select(['book.uuid', 'book.title', entryAuthor().as('author')])
    .limit(sql.lit(-1))
    .offset(sql.lit(0))
  // Only one author's titles are compared, so ignoring case there is faster than lower case for all
  const title = sql`iif(octet_length(title) = length(title), title, sort_key(title)) collate nocase`
  return db
    .selectFrom(named.as('entry'))
    .select(['uuid', initialOf(sql`author`)])
    .orderBy(sortKeyOf(sql`author`), direction)
    .orderBy(title, direction)
}

/** The matching entries in the order in which they are shown. Their rows are read once they are seen. */
export async function getLibraryBookIndex(filter: LibraryFilter = {}): Promise<LibraryIndexRow[]> {
  const { relation, formats, sortBy, sortDirection = sortBy === 'recent' ? 'desc' : 'asc' } = filter
  const matching = libraryFilteredQuery(filter).clearSelect()
  const entries = matching.select(['book.uuid', initialOf(sql`title`)])

  if (relation?.kind === 'list' && !sortBy) {
    // The list can name another copy than the one that is shown
    const inList = sql`book_to_list link join list on list.uuid = link.list_uuid
      where link.book_uuid in ${entryMemberUuids()} and link.list_uuid = ${relation.uuid}`
    const inOrder = entries
      .orderBy(sql`(select iif(list.manual_order = 1, min(link.position), null) from ${inList})`)
      .orderBy(sql`(select min(link.created_at) from ${inList})`, 'desc')
      .orderBy(sql`(select max(link.rowid) from ${inList})`, 'desc')
    return lettered(await inOrder.execute())
  }
  if (relation?.kind === 'series' && !sortBy) {
    const series = valueList(relationSeriesUuids(relation))
    const position = leastOfCopies<number | null>(
      (book) => sql`(select min(position) from book_to_series
        where book_uuid = ${sql.ref(`${book}.uuid`)} and series_uuid in ${series} and not ${isReplaced('bookUuid', 'series')})`,
    )
    const inOrder = await entries
      .select(position.as('seriesPosition'))
      .orderBy('seriesPosition', (order) => order.asc().nullsLast())
      .orderBy(byTitle)
      .execute()
    return inOrder.map(({ initial, ...row }) => ({ ...row, letter: letterOf(initial) }))
  }
  const sorted =
    sortBy === 'author'
      ? byAuthor(matching, sortDirection)
      : entries.orderBy(sortBy === 'recent' ? entryAddedAt() : byTitle, sortDirection)
  const rows = lettered(await sorted.execute())
  if (formats?.includes('readaloud')) void noteReadaloudFilterSample(rows.slice(0, 5).map(({ uuid }) => uuid))
  return rows
}

/** Helps when a reader asks why a readaloud is missing among them. */
async function noteReadaloudFilterSample(bookUuids: readonly string[]): Promise<void> {
  if (!bookUuids.length) return
  try {
    const readalouds = await db
      .selectFrom('bookEntryMember')
      .innerJoin('book', 'book.uuid', 'bookEntryMember.bookUuid')
      .innerJoin('readaloud', 'readaloud.bookUuid', 'bookEntryMember.memberUuid')
      .select(['book.title', 'readaloud.status', 'readaloud.generated', 'readaloud.downloadStatus'])
      .where('book.uuid', 'in', valueList(bookUuids))
      .execute()
    const items = readalouds.map(
      (row) => `${row.title.slice(0, 24)} (${row.status}, made=${row.generated}, ${row.downloadStatus})`,
    )
    logger.info(`[library] Readaloud filter sample: ${items.join('; ')}`)
  } catch {
    // The list itself doesn't depend on it
  }
}
