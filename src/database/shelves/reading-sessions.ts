import { orderBy } from 'es-toolkit/array'
import { sumBy } from 'es-toolkit/math'
import { sql } from 'kysely'
import { creditedAuthors } from '#app/database/entries/counts.ts'
import { db } from '#app/database/handles.ts'
import { linkingEnabled } from '#app/database/links/linking-mode.ts'
import type { BookFormat, TableRow } from '#app/database/schema.ts'
import { updateRows } from '#app/database/update-rows.ts'
import { valueList } from '#app/database/value-list.ts'
import { randomUUID } from '#app/platform/random.ts'

/* Each stretch of reading or listening, with the time that counts. Times are milliseconds since 1970. */

export type ReadingSessionRow = TableRow<'readingSession'>

/** A book that was only looked into wasn't read. */
const shownFromSeconds = 5

/** Returns its uuid. */
export async function startReadingSession(
  bookUuid: string,
  format: BookFormat,
  startedAt: number,
): Promise<string> {
  const uuid = randomUUID()
  await db
    .insertInto('readingSession')
    .values({ uuid, bookUuid, format, startedAt, endedAt: startedAt })
    .execute()
  return uuid
}
export async function extendReadingSession(
  uuid: string,
  endedAt: number,
  seconds: number,
  listening?: Pick<ReadingSessionRow, 'avgSpeed' | 'sleepSeconds'>,
): Promise<void> {
  await updateRows(db, 'readingSession', { uuid }, { endedAt, seconds, ...listening })
}

export const getLastReadingSession = (): Promise<ReadingSessionRow | undefined> =>
  db.selectFrom('readingSession').selectAll().orderBy('endedAt', 'desc').limit(1).executeTakeFirst()

const shownSessions = () => db.selectFrom('readingSession').where('seconds', '>', shownFromSeconds)

/** With those of its copies, newest first. */
export const listReadingSessionsForBook = (bookUuid: string): Promise<ReadingSessionRow[]> =>
  shownSessions()
    .selectAll()
    .where((is) =>
      is.or([
        is('bookUuid', '=', bookUuid),
        is(
          'bookUuid',
          'in',
          is.selectFrom('bookEntryMember').select('memberUuid').where('bookUuid', '=', bookUuid),
        ),
      ]),
    )
    .orderBy('startedAt', 'desc')
    .execute()
/** Newest first. */
export const listReadingSessionsForMembers = (bookUuids: readonly string[]): Promise<ReadingSessionRow[]> =>
  shownSessions()
    .selectAll()
    .where('bookUuid', 'in', valueList(bookUuids))
    .orderBy('startedAt', 'desc')
    .execute()
/** Oldest first. */
export const listReadingSessionsSince = (time: number): Promise<ReadingSessionRow[]> =>
  shownSessions().selectAll().where('startedAt', '>=', time).orderBy('startedAt').execute()

export type SessionAuthor = { uuid: string; name: string; seconds: number; lastAt: number }
/**
 * Returns the authors who were read longest, and the most recent ones. They are those that the library shows for a book,
 * whichever of its copies was read.
 */
export async function getSessionAuthors(
  limit: number,
): Promise<{ mostRead: SessionAuthor[]; recent: SessionAuthor[] }> {
  const read = shownSessions()
    .innerJoin('bookEntry', 'bookEntry.bookUuid', 'readingSession.bookUuid')
    .select(({ fn }) => [
      sql.ref<string>(linkingEnabled() ? 'bookEntry.entryUuid' : 'bookEntry.bookUuid').as('entryUuid'),
      fn.sum<number>('seconds').as('seconds'),
      fn.max('endedAt').as('lastAt'),
    ])
    .groupBy('entryUuid')
  const shares = await creditedAuthors()
    .innerJoin(read.as('read'), 'read.entryUuid', 'book.uuid')
    .select(({ fn }) => [fn.min('creator.uuid').as('uuid'), 'creator.name', 'seconds', 'lastAt'])
    .groupBy(['book.uuid', 'creator.name'])
    .execute()
  const authors = [...Map.groupBy(shares, ({ name }) => name)].map(([name, own]) => ({
    uuid: own.map(({ uuid }) => uuid).toSorted()[0]!,
    name,
    seconds: sumBy(own, ({ seconds }) => seconds),
    lastAt: Math.max(...own.map(({ lastAt }) => lastAt)),
  }))
  const first = (by: 'seconds' | 'lastAt') => orderBy(authors, [by], ['desc']).slice(0, limit)
  return { mostRead: first('seconds'), recent: first('lastAt') }
}
