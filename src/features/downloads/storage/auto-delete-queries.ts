import { type SqlBool, sql } from 'kysely'
import { isDownloaded } from '#app/database/entries/bookorbit-libraries.ts'
import { hasStatus } from '#app/database/entries/library-filter.ts'
import { insertIfParentsExist, logSkippedWrite, wroteRow } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'

/** A book that is already scheduled keeps the earlier time. */
export async function scheduleAutoDelete(bookUuid: string, dueAt: number): Promise<void> {
  const result = await insertIfParentsExist(db, 'autoDeleteSchedule', { bookUuid, dueAt }, [
    { table: 'book', uuid: bookUuid },
  ])
    .onConflict((conflict) => conflict.column('bookUuid').doUpdateSet({ dueAt: sql`min(due_at, ${dueAt})` }))
    .executeTakeFirst()
  if (!wroteRow(result)) logSkippedWrite('scheduleAutoDelete', 'book')
}

export const getDueAutoDeletes = (now: number) =>
  db.selectFrom('autoDeleteSchedule').select(['bookUuid', 'dueAt']).where('dueAt', '<=', now).execute()

export async function clearAutoDelete(bookUuid: string): Promise<void> {
  await db.deleteFrom('autoDeleteSchedule').where('bookUuid', '=', bookUuid).execute()
}

/**
 * The copies with which a book was finished. One that was linked or restored since has its status, but `ownStatusUuid` says
 * that it came without being finished. A book isn't finished while a copy that was linked since is being read.
 */
const selectFinishedCopies = () =>
  db
    .selectFrom('book')
    .innerJoin('bookToStatus', 'bookUuid', 'book.uuid')
    .innerJoin('status', 'status.uuid', 'statusUuid')
    .select('book.uuid')
    .where('status.name', '=', 'Completed')
    .whereRef('ownStatusUuid', '=', 'statusUuid')
    .where(sql<SqlBool>`not ${hasStatus('Reading')}`)

export const wasCopyFinished = async (bookUuid: string): Promise<boolean> =>
  !!(await selectFinishedCopies().where('book.uuid', '=', bookUuid).executeTakeFirst())

/** Whether the user has highlighted or bookmarked anything in this copy. */
export async function hasMarks(bookUuid: string): Promise<boolean> {
  const marks = (table: 'highlight' | 'bookmark') =>
    db.selectFrom(table).select('uuid').where('bookUuid', '=', bookUuid)
  return !!(await marks('highlight').union(marks('bookmark')).limit(1).executeTakeFirst())
}

export async function getUnqueuedCompletedDownloads(): Promise<string[]> {
  const books = await selectFinishedCopies()
    .where(isDownloaded('book'))
    .where('book.uuid', 'not in', db.selectFrom('autoDeleteSchedule').select('bookUuid'))
    .execute()
  return books.map(({ uuid }) => uuid)
}
