import { type RawBuilder, sql } from 'kysely'
import { creditedNames, inSeries, status } from '#app/database/books/book-details.ts'
import { withDecodedTitle } from '#app/database/books/book-query.ts'
import { bookIsShow } from '#app/database/books/serials.ts'
import { parseCopies } from '#app/database/entries/copies.ts'
import { libraryEntries } from '#app/database/entries/library-entries.ts'
import { db } from '#app/database/handles.ts'
import { all, columns, record } from '#app/database/json-records.ts'
import { entryMemberUuids } from '#app/database/links/entry-members.ts'
import { linkingEnabled } from '#app/database/links/linking-mode.ts'
import { secondsOfTracks } from './listening-time.ts'

/* The data for the statistics of the library. Linked copies count as the one book that the library shows. */

type Named = { name: string }
export type LibraryStatsBook = {
  uuid: string
  /** All linked copies. Reading time is recorded for the copy that was used. */
  copies: string[]
  title: string
  /** 0 without audio. */
  audioSeconds: number
  statusName: string | null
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

const longest = (format: 'readaloud' | 'audiobook', seconds: RawBuilder<unknown> = sql`duration_seconds`) =>
  sql`(select max(${seconds}) from ${sql.table(format)} where book_uuid in ${entryMemberUuids()})`
/** A book that was never opened may have no other length than that of its tracks. */
const audioSeconds = () =>
  sql<number>`coalesce(${sql.join([
    longest('readaloud'),
    longest('audiobook'),
    longest('readaloud', secondsOfTracks(sql.ref('readaloud.audioManifest'))),
    longest('audiobook', secondsOfTracks(sql.ref('audiobook.manifest'))),
    sql`0`,
  ])})`

const countOn = (table: 'highlight' | 'bookmark') => {
  const books = libraryEntries().select('book.uuid')
  return sql<number>`(select count(*) from ${sql.table(table)} where book_uuid in ${
    linkingEnabled() ? sql`(select member_uuid from book_entry_member where book_uuid in ${books})` : books
  })`
}
/** Also copies whose server is switched off. */
const copyUuids = () =>
  linkingEnabled()
    ? sql`(select json_group_array(member_uuid) from book_entry_member where book_uuid = book.uuid)`
    : sql`'[]'`

export async function getLibraryStatsSource(): Promise<LibraryStatsSource> {
  const [books, counts] = await Promise.all([
    libraryEntries()
      .select([
        'book.uuid',
        copyUuids().as('copies'),
        'book.title',
        audioSeconds().as('audioSeconds'),
        // A show is never finished
        sql<{ name: string } | null>`iif(${bookIsShow()}, null, ${status()})`.as('status'),
        creditedNames('aut', true).as('authors'),
        creditedNames('nrt', true).as('narrators'),
        all(record(columns('series', ['name'])), inSeries(true)).as('series'),
      ])
      .execute(),
    db
      .selectNoFrom([countOn('highlight').as('highlightCount'), countOn('bookmark').as('bookmarkCount')])
      .executeTakeFirstOrThrow(),
  ])
  return {
    books: books.map(({ status: read, copies, ...book }) => ({
      ...withDecodedTitle(book),
      copies: parseCopies(copies),
      statusName: read?.name ?? null,
    })),
    ...counts,
  }
}
