import { sql } from 'kysely'
import { creditedPeople } from '#app/database/books/book-details.ts'
import { withDecodedTitle } from '#app/database/books/book-query.ts'
import { linkedCopyUuids, ofEntry, parseCopies, seriesDonor } from '#app/database/entries/copies.ts'
import { libraryEntries } from '#app/database/entries/library-entries.ts'
import { db } from '#app/database/handles.ts'
import { entryPositionProgress, entryPositionTimestamp } from '#app/database/positions/entry-positions.ts'
import type { BookFormat } from '#app/database/schema.ts'

/** What a widget offers of an entry. */
export type LibrarySnapshotRow = {
  uuid: string
  title: string
  author: string | null
  series: string | null
  canRead: boolean
  canListen: boolean
  /** 0 to 1. */
  progress: number | null
  /** Uuids of the linked copies. */
  copies: string[]
}

const has = (...formats: BookFormat[]) =>
  sql<number>`(${sql.join(
    formats.map(
      (format) => sql`exists (select 1 from ${sql.table(format)} where ${ofEntry(`${format}.bookUuid`)})`,
    ),
    sql` or `,
  )})`

/** Books that were opened come first, the last one at the top. */
export async function getLibrarySnapshotRows(limit = 1000): Promise<LibrarySnapshotRow[]> {
  const chosen = libraryEntries()
    .select(['book.uuid', entryPositionTimestamp().as('at')])
    .orderBy('at', 'desc')
    .limit(sql.lit(limit))
  const rows = await db
    .selectFrom(chosen.as('chosen'))
    .innerJoin('book', 'book.uuid', 'chosen.uuid')
    .select([
      'book.uuid',
      'book.title',
      sql<string | null>`(select min(name) from ${creditedPeople('aut', true)})`.as('authorName'),
      sql<string | null>`(select series.name from book_to_series link
        join series on series.uuid = link.series_uuid where link.book_uuid = ${seriesDonor(true)} limit 1)`.as(
        'seriesName',
      ),
      has('readaloud', 'ebook').as('canRead'),
      has('readaloud', 'audiobook').as('canListen'),
      entryPositionProgress().as('progress'),
      linkedCopyUuids().as('copies'),
    ])
    .orderBy('chosen.at', 'desc')
    .execute()
  return rows.map(({ authorName, seriesName, canRead, canListen, copies, ...row }) => ({
    ...withDecodedTitle(row),
    author: authorName,
    series: seriesName,
    canRead: canRead === 1,
    canListen: canListen === 1,
    copies: parseCopies(copies),
  }))
}
