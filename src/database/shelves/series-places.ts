import { pick } from 'es-toolkit/object'
import { type SqlBool, sql } from 'kysely'
import { bookIsSerialOrShow } from '#app/database/books/serials.ts'
import { decodeHtmlEntities, seriesKey } from '#app/database/books/text.ts'
import { isReplaced, ofEntry, seriesDonor } from '#app/database/entries/copies.ts'
import { libraryEntries } from '#app/database/entries/library-entries.ts'
import { hasStatus } from '#app/database/entries/library-filter.ts'
import { db } from '#app/database/handles.ts'
import { hasMemberIn } from '#app/database/links/entry-members.ts'
import {
  entryHasPosition,
  entryPositionProgress,
  entryPositionTimestamp,
  progressOf,
} from '#app/database/positions/entry-positions.ts'
import { valueList } from '#app/database/value-list.ts'

/** One copy's membership in a series, with how far its entry is read. Thousands of these cost less than their books. */
export type SeriesPlace = {
  /** The entry's. */
  uuid: string
  title: string
  serverUuid: string | null
  /** The copy that is a member. */
  bookUuid: string
  seriesUuid: string
  seriesName: string
  seriesKey: string
  position: number | null
  /** Whether the entry shows this series: it shows those of one copy only. */
  isShown: boolean
  /** 0 to 1. */
  progress: number
  completed: boolean
  lastActivityAt: number | null
  /** When the entry's own copy was last read. */
  readAt: number | null
}

/** The series of which a book was begun or finished. Each source has its own row for a series, so they are matched by key. */
async function getTouchedSeries() {
  const touched = sql<SqlBool>`uuid in (select series_uuid from book_to_series where book_uuid in (
    select member_uuid from book_entry_member where book_uuid in (
      select book_uuid from position union all select book_uuid from book_to_status
      where status_uuid in (select uuid from status where name = 'Completed'))))`
  const rows = await db
    .selectFrom('series')
    .select(['uuid', 'name', touched.as('touched')])
    .execute()
  const series = rows.map((row) => ({ ...row, key: seriesKey(row.name) }))
  const keys = new Set(series.filter((row) => row.touched && row.key).map(({ key }) => key))
  return new Map(series.filter(({ key }) => keys.has(key)).map((row) => [row.uuid, row]))
}

/** All memberships in series of which a book was begun or finished. */
export async function getTouchedSeriesPlaces(): Promise<SeriesPlace[]> {
  const touched = await getTouchedSeries()
  if (!touched.size) return []
  const members = sql`(select book_uuid from book_to_series where series_uuid in ${valueList([...touched.keys()])})`
  const ownProgress = progressOf(sql`place.locator`)
  const rows = await libraryEntries()
    .innerJoin('bookToSeries as member', (join) => join.on(ofEntry('member.bookUuid')))
    .leftJoin('position as place', 'place.bookUuid', 'book.uuid')
    .where(sql<SqlBool>`not ${bookIsSerialOrShow()} and ${hasMemberIn(members)}`)
    .where(sql<SqlBool>`not ${isReplaced('member.bookUuid', 'series')}`)
    .select([
      'book.uuid',
      'book.title',
      'book.serverUuid',
      'member.seriesUuid',
      'member.position',
      'place.timestamp as readAt',
      sql<string | null>`nullif(member.book_uuid, book.uuid)`.as('copyUuid'),
      sql<SqlBool>`member.book_uuid = ${seriesDonor(true)}`.as('isShown'),
      hasStatus('Completed').as('markedCompleted'),
      sql<number | null>`iif(${entryHasPosition()}, ${entryPositionProgress()}, ${ownProgress})`.as(
        'progress',
      ),
      sql<number | null>`iif(${entryHasPosition()}, ${entryPositionTimestamp()}, place.timestamp)`.as('at'),
    ])
    .execute()
  return rows.flatMap((row) => {
    const series = touched.get(row.seriesUuid)
    if (!series) return []
    const progress = Math.min(1, Math.max(0, row.progress ?? 0))
    return {
      ...pick(row, ['uuid', 'serverUuid', 'seriesUuid', 'position', 'readAt']),
      title: decodeHtmlEntities(row.title),
      bookUuid: row.copyUuid ?? row.uuid,
      seriesName: series.name,
      seriesKey: series.key,
      isShown: Boolean(row.isShown),
      progress,
      completed: Boolean(row.markedCompleted) || progress === 1,
      lastActivityAt: row.at || null,
    }
  })
}
