import { mapValues } from 'es-toolkit/object'
import { type RawBuilder, sql } from 'kysely'
import {
  bookIsHiddenFreePatreon,
  bookIsSerial,
  bookIsSerialOrShow,
  bookIsShow,
  NEW_EPISODE_WINDOW_MS,
} from '#app/database/books/serials.ts'
import { getBooksByUuids, type LibraryEntry, libraryEntries } from '#app/database/entries/library-entries.ts'
import { hasDownload, hasStatus } from '#app/database/entries/library-filter.ts'
import { entryAddedAt } from '#app/database/entries/library-index.ts'
import { db } from '#app/database/handles.ts'
import { everyCopy, hasMemberIn } from '#app/database/links/entry-members.ts'
import { entryIsBegun, entryPositionTimestamp } from '#app/database/positions/entry-positions.ts'
import { statusSetAt } from './statuses.ts'

export type Shelf =
  | 'onDevice'
  | 'currentlyReading'
  | 'completed'
  | 'recentlyAdded'
  | 'newEpisodes'
  | 'serials'
  | 'podcasts'
/** A book can stand on several shelves. */
export type HomeShelfSources = Record<Shelf, LibraryEntry[]> & {
  /** How many books each shelf has, of which only the first are read. */
  totals?: Partial<Record<Shelf, number>>
}

/**
 * The copies that were finished. A status that came with a server's books or with a backup doesn't say when it was set:
 * then the book's place does.
 */
const completed = sql`(select book_to_status.book_uuid,
    coalesce(set_at, (select timestamp from position where book_uuid = book_to_status.book_uuid), ${statusSetAt}) as finished_at
  from book_to_status join status on status.uuid = status_uuid where status.name = 'Completed')`
/** With all copies of the same books, whether or not linking is on. */
export const finishedWithCopies = sql`(select book_uuid from book_entry_member
  where member_uuid in (select book_uuid from ${completed}))`

/** When the reader last finished a copy. */
export const entryCompletedAt = () =>
  sql`(select max(finished_at) from ${completed} where book_uuid in ${everyCopy})`

type Choice = { condition: RawBuilder<unknown>; order: RawBuilder<unknown>[]; limit: number }
function choices(limit: number): Record<Shelf, Choice> {
  const isBook = sql`book.is_book`
  const newest = sql`book.created_at desc`
  const show = (column: string) => sql`(select ${sql.ref(column)} from podcast where book_uuid = book.uuid)`
  return {
    onDevice: { condition: sql`${isBook} and ${hasDownload()}`, order: [newest], limit },
    currentlyReading: {
      condition: sql`${isBook} and not ${hasStatus('Completed')} and ${entryIsBegun()}`,
      order: [sql`${entryPositionTimestamp()} desc`],
      limit: 2 * limit,
    },
    completed: {
      condition: sql`${isBook} and ${hasStatus('Completed')}`,
      order: [sql`${entryCompletedAt()} desc`, newest],
      limit: 2 * limit,
    },
    recentlyAdded: { condition: isBook, order: [sql`${entryAddedAt()} desc`], limit },
    newEpisodes: {
      condition: sql`${show('latestNewAt')} > ${Date.now() - NEW_EPISODE_WINDOW_MS}`,
      order: [sql`${show('latestNewAt')} desc`],
      limit,
    },
    serials: {
      condition: sql`${bookIsSerial()} and not ${bookIsHiddenFreePatreon()}`,
      order: [
        sql`${entryPositionTimestamp()} desc`,
        sql`(select updated_at from ebook where book_uuid = book.uuid) desc`,
        newest,
      ],
      limit,
    },
    podcasts: {
      condition: bookIsShow(),
      order: [sql`${show('latestPublishedAt')} desc`, sql`${show('addedAt')} desc`],
      limit,
    },
  }
}

/** The uuids for the shelves. What the library shows is determined once for all of them. */
function chooseBooks(chosen: Partial<Record<Shelf, Choice>>) {
  const shelves = Object.entries(chosen).map(
    ([shelf, { condition, order, limit: atMost }]) => sql`select * from (
      select ${sql.lit(shelf)} as shelf, book.uuid, count(*) over () as total from entry as book where ${condition}
      order by ${sql.join(order)} limit ${sql.lit(atMost)})`,
  )
  return db
    .with(
      (entry) => entry('entry').materialized(),
      () =>
        libraryEntries().select([
          'book.uuid',
          'book.serverUuid',
          'book.patreonPostId',
          'book.createdAt',
          sql`not ${bookIsSerialOrShow()}`.as('isBook'),
        ]),
    )
    .selectFrom(
      sql<{ shelf: Shelf; uuid: string; total: number }>`(${sql.join(shelves, sql` union all `)})`.as(
        'choice',
      ),
    )
    .select(['shelf', 'uuid', 'total'])
    .execute()
}

/** The books for the home tab's shelves. `limit` is the length of a shelf. */
export async function getHomeShelfSources(limit = 15): Promise<HomeShelfSources> {
  const shelves = choices(limit)
  const chosen = await chooseBooks(shelves)
  const rows = await getBooksByUuids([...new Set(chosen.map(({ uuid }) => uuid))], {
    reader: 'getHomeShelfSources',
  })
  const books = new Map(rows.map((row) => [row.uuid, row]))
  const on = (shelf: Shelf) =>
    chosen.flatMap((choice) => (choice.shelf === shelf && books.get(choice.uuid)) || [])
  return {
    ...mapValues(shelves, (_, shelf) => on(shelf)),
    totals: Object.fromEntries(chosen.map(({ shelf, total }) => [shelf, total])),
  }
}

/** All books of one shelf. */
export async function getHomeShelfUuids(shelf: Shelf): Promise<string[]> {
  const unlimited = -1
  const rows = await chooseBooks({ [shelf]: choices(unlimited)[shelf] })
  return rows.map(({ uuid }) => uuid)
}

export type WelcomeSignalCounts = { newBooks: number; transcriptionsFinished: number }
/** Counts what was added since the last visit. Stored times have two forms. */
export async function getWelcomeSignalCounts(sinceIso: string): Promise<WelcomeSignalCounts> {
  const isLater = (time: RawBuilder<unknown>) => sql`julianday(${time}) > julianday(${sinceIso})`
  const count = (condition: RawBuilder<unknown>) => sql<number>`count(*) filter (where ${condition})`
  return libraryEntries()
    .select([
      count(isLater(entryAddedAt())).as('newBooks'),
      count(hasMemberIn(sql`(select uuid from book where ${isLater(sql`aligned_at`)})`)).as(
        'transcriptionsFinished',
      ),
    ])
    .executeTakeFirstOrThrow()
}
