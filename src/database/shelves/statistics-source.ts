import { sql } from 'kysely'
import { creditedNames } from '#app/database/books/book-details.ts'
import { libraryEntries } from '#app/database/entries/library-entries.ts'
import { db } from '#app/database/handles.ts'
import { all, columns, record } from '#app/database/json-records.ts'
import { entryMemberUuids } from '#app/database/links/entry-members.ts'
import { secondsOfTracks } from './listening-time.ts'

/* The data for the statistics of the library. Of linked copies only the length of their audio counts. */

type Named = { name: string }
export type LibraryStatsBook = {
  uuid: string
  title: string
  /** 0 without audio. */
  audioSeconds: number
  statusName: string | null
  statusUpdatedAt: string | null
  authors: Named[]
  narrators: Named[]
  series: Named[]
}
export type LibraryStatsSource = {
  books: LibraryStatsBook[]
  /** The highlights in these books. */
  highlightCount: number
  bookmarkCount: number
}

const longest = (format: 'readaloud' | 'audiobook') =>
  sql`(select max(duration_seconds) from ${sql.table(format)} where book_uuid in ${entryMemberUuids()})`
/** Returns the length from the list of tracks, because a book that was never opened may have no other */
const ofTracks = (format: 'readaloud' | 'audiobook', manifest: string) =>
  sql`(select max(${secondsOfTracks(sql.ref(manifest))}) from ${sql.table(format)}
    where book_uuid in ${entryMemberUuids()})`
const audioSeconds = () =>
  sql<number>`coalesce(${sql.join([
    longest('readaloud'),
    longest('audiobook'),
    ofTracks('readaloud', 'readaloud.audioManifest'),
    ofTracks('audiobook', 'audiobook.manifest'),
    sql`0`,
  ])})`

const countOn = (table: 'highlight' | 'bookmark') =>
  sql<number>`(select count(*) from ${sql.table(table)}
    where book_uuid in ${libraryEntries().select('book.uuid')})`

export async function getLibraryStatsSource(): Promise<LibraryStatsSource> {
  const [books, counts] = await Promise.all([
    libraryEntries()
      .leftJoin('bookToStatus', 'bookToStatus.bookUuid', 'book.uuid')
      .leftJoin('status', 'status.uuid', 'bookToStatus.statusUuid')
      .select([
        'book.uuid',
        'book.title',
        audioSeconds().as('audioSeconds'),
        'status.name as statusName',
        'bookToStatus.updatedAt as statusUpdatedAt',
        creditedNames('aut').as('authors'),
        creditedNames('nrt').as('narrators'),
        all(
          record(columns('series', ['name'])),
          sql`book_to_series link join series on series.uuid = link.series_uuid where link.book_uuid = book.uuid`,
        ).as('series'),
      ])
      .execute(),
    db
      .selectNoFrom([countOn('highlight').as('highlightCount'), countOn('bookmark').as('bookmarkCount')])
      .executeTakeFirstOrThrow(),
  ])
  return { books, ...counts }
}
