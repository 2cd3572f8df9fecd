import { type Kysely, type SqlBool, sql } from 'kysely'
import { isDownloaded } from '#app/database/entries/bookorbit-libraries.ts'
import { insertIfParentsExist, logSkippedWrite, wroteRow } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'
import { insertRows } from '#app/database/insert-rows.ts'
import { hasMemberIn } from '#app/database/links/entry-members.ts'
import { WHEN_FINISHED_AGAIN } from '#app/database/links/parted-copies.ts'
import type { Database } from '#app/database/schema.ts'
import { valueList } from '#app/database/value-list.ts'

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

const selectWaitingForStatus = () =>
  db.selectFrom('autoDeleteSchedule').select('bookUuid').where('dueAt', '=', WHEN_FINISHED_AGAIN)

/** Call this when the user sets the status of these copies. From then on it counts again. */
export async function endWaitForStatus(bookUuids: readonly string[]): Promise<void> {
  await db
    .deleteFrom('autoDeleteSchedule')
    .where('bookUuid', 'in', valueList(bookUuids))
    .where('dueAt', '=', WHEN_FINISHED_AGAIN)
    .execute()
}

/**
 * Whether the user has finished the book since this copy was added, linked or unlinked. It also gets the status of copies
 * that were finished before that, from their servers, other devices, or when they are removed.
 */
export async function wasCopyFinished(bookUuid: string): Promise<boolean> {
  const row = await db
    .selectFrom('bookToStatus')
    .innerJoin('status', 'status.uuid', 'statusUuid')
    .innerJoin('book', 'book.uuid', 'bookUuid')
    .select('bookUuid')
    .where('bookUuid', '=', bookUuid)
    .where('status.name', '=', 'Completed')
    .where(sql<SqlBool>`set_at >= 1000 * max(unixepoch(book.created_at), ifnull((
      select unixepoch(created_at) from book_link where book_uuid = book.uuid), 0))`)
    .where('bookUuid', 'not in', selectWaitingForStatus())
    .executeTakeFirst()
  return !!row
}

/** Whether the user has highlighted or bookmarked anything in this copy. */
export async function hasMarks(bookUuid: string): Promise<boolean> {
  const marks = (table: 'highlight' | 'bookmark') =>
    db.selectFrom(table).select('uuid').where('bookUuid', '=', bookUuid)
  return !!(await marks('highlight').union(marks('bookmark')).limit(1).executeTakeFirst())
}

const selectCompletedDownloads = (handle: Kysely<Database>) =>
  handle
    .selectFrom('book')
    .select('uuid')
    .where(isDownloaded('book'))
    .where(
      hasMemberIn(sql`(select book_uuid from book_to_status
        join status on status.uuid = book_to_status.status_uuid where status.name = 'Completed')`),
    )

export async function getUnqueuedCompletedDownloads(): Promise<string[]> {
  const books = await selectCompletedDownloads(db)
    .where('uuid', 'not in', db.selectFrom('autoDeleteSchedule').select('bookUuid'))
    .execute()
  return books.map(({ uuid }) => uuid)
}

/**
 * For a restore or an imported history, which finish no book: the downloads of those that they mark as finished stay until
 * the user finishes them again, and so do those that an earlier one has marked. Call it before the statuses are written,
 * and what it returns afterwards.
 */
export async function readCompletedDownloads(transaction: Kysely<Database>): Promise<() => Promise<void>> {
  const finished = selectCompletedDownloads(transaction).where('uuid', 'not in', selectWaitingForStatus())
  const before = new Set((await finished.execute()).map(({ uuid }) => uuid))
  return async () => {
    const after = await selectCompletedDownloads(transaction).execute()
    await insertRows(
      transaction,
      'autoDeleteSchedule',
      after.flatMap(({ uuid }) => (before.has(uuid) ? [] : { bookUuid: uuid, dueAt: WHEN_FINISHED_AGAIN })),
      sql`on conflict (book_uuid) do update set due_at = excluded.due_at`,
    )
  }
}
