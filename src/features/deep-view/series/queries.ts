import { clamp } from 'es-toolkit/math'
import { sql } from 'kysely'
import { decodeHtmlEntities } from '#app/database/books/text.ts'
import { libraryEntries } from '#app/database/entries/library-entries.ts'
import { hasStatus } from '#app/database/entries/library-filter.ts'
import { db } from '#app/database/handles.ts'
import { entryPositionProgress, entryPositionTimestamp } from '#app/database/positions/entry-positions.ts'
import { valueList } from '#app/database/value-list.ts'
import type { SeriesEntryFacts } from '#app/features/history/series-run.ts'

export const listSeriesNames = () => db.selectFrom('series').select(['uuid', 'name']).execute()

/** The library entries that have a copy in any of the series rows, in no order. */
export async function listSeriesEntryFacts(seriesUuids: readonly string[]): Promise<SeriesEntryFacts[]> {
  if (!seriesUuids.length) return []
  const rows = await libraryEntries()
    .innerJoin('bookEntryMember as entryMember', 'entryMember.bookUuid', 'book.uuid')
    .innerJoin('bookToSeries as inSeries', 'inSeries.bookUuid', 'entryMember.memberUuid')
    .where('inSeries.seriesUuid', 'in', valueList(seriesUuids))
    .select([
      'book.uuid',
      'book.title',
      sql<number | null>`min(in_series.position)`.as('seriesPosition'),
      entryPositionProgress().as('progress'),
      entryPositionTimestamp().as('lastActivityAt'),
      hasStatus('Completed').as('completed'),
    ])
    .groupBy('book.uuid')
    .execute()
  return rows.map(({ uuid, title, seriesPosition, progress, completed, lastActivityAt }) => ({
    uuid,
    title: decodeHtmlEntities(title),
    position: seriesPosition,
    progress: clamp(Number(progress) || 0, 0, 1),
    completed: Boolean(completed),
    lastActivityAt,
  }))
}
