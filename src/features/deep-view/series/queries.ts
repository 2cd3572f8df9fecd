import { clamp } from 'es-toolkit/math'
import { sql } from 'kysely'
import { decodeHtmlEntities } from '#app/database/books/text.ts'
import { isReplaced } from '#app/database/entries/copies.ts'
import { libraryEntries } from '#app/database/entries/library-entries.ts'
import { hasStatus } from '#app/database/entries/library-filter.ts'
import { db } from '#app/database/handles.ts'
import { entryMemberUuids } from '#app/database/links/entry-members.ts'
import { linkingEnabled } from '#app/database/links/linking-mode.ts'
import { entryPositionProgress, entryPositionTimestamp } from '#app/database/positions/entry-positions.ts'
import { getSeedTimes } from '#app/database/positions/position-seeds.ts'
import { getPositionsForBooks, settledOrLive } from '#app/database/positions/positions.ts'
import type { TableRow } from '#app/database/schema.ts'
import { valueList } from '#app/database/value-list.ts'
import type { SeriesEntryFacts } from '#app/features/history/series-run.ts'
import { findLastPlace } from '#app/features/positions/place-rules.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { RecapPayload } from './recap.ts'

/** From the uuid of each copy to the uuid of its library entry. */
export type EntryMemberMap = ReadonlyMap<string, string>
export type IndexedName = Pick<
  TableRow<'entity'>,
  'bookUuid' | 'canonical' | 'kind' | 'count' | 'firstChapterIndex' | 'source'
>
export type ReadyIndex = Pick<TableRow<'deepViewIndex'>, 'bookUuid' | 'engineVersion' | 'source'>
export type ChapterName = Pick<IndexedName, 'canonical' | 'kind' | 'count'> & { chapterIndex: number }
export type LatestPosition = { bookUuid: string; locator: Locator; at: number }

export const listSeriesNames = () => db.selectFrom('series').select(['uuid', 'name']).execute()

/** Returns the library entries that have a copy in any of the series rows, unsorted. */
export async function listSeriesEntryFacts(seriesUuids: readonly string[]): Promise<SeriesEntryFacts[]> {
  if (!seriesUuids.length) return []
  const rows = await libraryEntries()
    .innerJoin('bookToSeries as inSeries', (join) =>
      join.on(sql<boolean>`in_series.book_uuid in ${entryMemberUuids()}`),
    )
    .where('inSeries.seriesUuid', 'in', valueList(seriesUuids))
    .where(sql<boolean>`not ${isReplaced('inSeries.bookUuid', 'series')}`)
    .select([
      'book.uuid',
      'book.title',
      'book.serverUuid',
      sql<number | null>`min(in_series.position)`.as('position'),
      entryPositionProgress().as('progress'),
      entryPositionTimestamp().as('lastActivityAt'),
      hasStatus('Completed').as('completed'),
    ])
    .groupBy('book.uuid')
    .execute()
  return rows.map((row) => ({
    ...row,
    title: decodeHtmlEntities(row.title),
    progress: clamp(Number(row.progress) || 0, 0, 1),
    completed: Boolean(row.completed),
  }))
}

export async function getEntryMemberMap(entryUuids: readonly string[]): Promise<EntryMemberMap> {
  const entryOfBook = new Map(entryUuids.map((uuid) => [uuid, uuid]))
  if (!linkingEnabled() || !entryUuids.length) return entryOfBook
  const copies = await db
    .selectFrom('bookEntryMember')
    .select(['bookUuid', 'memberUuid'])
    .where('bookUuid', 'in', valueList(entryUuids))
    .execute()
  for (const { bookUuid, memberUuid } of copies) entryOfBook.set(memberUuid, bookUuid)
  return entryOfBook
}

/** Returns the entry's copies. Its own book comes first. */
export const membersOf = (entryUuid: string, entryOfBook: EntryMemberMap): string[] =>
  [...entryOfBook.keys()].filter((bookUuid) => entryOfBook.get(bookUuid) === entryUuid)

/** Names with fewer mentions are ignored: they are often mistakes of the tagger. */
const MIN_MENTIONS = 2

export const listIndexedNamesForMembers = (bookUuids: readonly string[]): Promise<IndexedName[]> =>
  db
    .selectFrom('entity')
    .select(['bookUuid', 'canonical', 'kind', 'count', 'firstChapterIndex', 'source'])
    .where('bookUuid', 'in', valueList(bookUuids))
    .where('count', '>=', MIN_MENTIONS)
    .execute()

export const listReadyIndexes = (bookUuids: readonly string[]): Promise<ReadyIndex[]> =>
  db
    .selectFrom('deepViewIndex')
    .select(['bookUuid', 'engineVersion', 'source'])
    .where('bookUuid', 'in', valueList(bookUuids))
    .where('status', '=', 'READY')
    .execute()

/** Returns how often each name occurs in each chapter from `first` to `last`, both included. */
export const listChapterNames = (bookUuid: string, first: number, last: number): Promise<ChapterName[]> =>
  db
    .selectFrom('entityOccurrence as occurrence')
    .innerJoin('entity', 'entity.uuid', 'occurrence.entityUuid')
    .select(({ fn }) => [
      'entity.canonical',
      'entity.kind',
      'occurrence.chapterIndex',
      fn.countAll<number>().as('count'),
    ])
    .where('entity.bookUuid', '=', bookUuid)
    .where('occurrence.chapterIndex', '>=', first)
    .where('occurrence.chapterIndex', '<=', last)
    .groupBy(['entity.uuid', 'occurrence.chapterIndex'])
    .execute()

/** Returns the place in the copy that was read last. The others only have that place carried over to them. */
export async function getLatestPosition(bookUuids: readonly string[]): Promise<LatestPosition | null> {
  const [rows, seedTimes] = await Promise.all([getPositionsForBooks(bookUuids), getSeedTimes(bookUuids)])
  const bookUuid = findLastPlace(rows, seedTimes)?.bookUuid
  const row = rows.find((each) => each.bookUuid === bookUuid)
  if (!row) return null
  const { locator, timestamp } = settledOrLive(row)
  return locator && { bookUuid: row.bookUuid, locator, at: timestamp }
}

export const getStoredRecap = async (seriesKey: string): Promise<TableRow<'storyRecap'> | null> =>
  (await db.selectFrom('storyRecap').selectAll().where('seriesKey', '=', seriesKey).executeTakeFirst()) ??
  null

/** Returns false, having written nothing, when the stored recap was built from the same inputs. */
export async function upsertRecap(payload: RecapPayload, inputsStamp: string): Promise<boolean> {
  const { seriesKey, entryUuid, scope, chapters } = payload
  if ((await getStoredRecap(seriesKey))?.inputsStamp === inputsStamp) return false
  const now = Date.now()
  const columns = {
    entryUuid,
    scope,
    chapterIndex: chapters.at(-1)?.index ?? null,
    payload: JSON.stringify(payload),
    inputsStamp,
    updatedAt: now,
  }
  await db
    .insertInto('storyRecap')
    .values({ seriesKey, createdAt: now, ...columns })
    .onConflict((conflict) => conflict.column('seriesKey').doUpdateSet(columns))
    .execute()
  return true
}

export async function deleteRecap(seriesKey: string): Promise<void> {
  await db.deleteFrom('storyRecap').where('seriesKey', '=', seriesKey).execute()
}
