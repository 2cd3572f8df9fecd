import { sql } from 'kysely'
import { db } from '#app/database/handles.ts'
import { revertUnsettledMoves } from '#app/database/positions/positions.ts'
import { valueList } from '#app/database/value-list.ts'

/** In the schedule of auto-delete, the due time of a download that stays until the user sets the book's status. */
export const WHEN_FINISHED_AGAIN = Number.MAX_SAFE_INTEGER

/**
 * Call this with copies that were unlinked. They may be other books than the one that was read and finished: they go back
 * to their own places, and auto-delete keeps files that no server can send again.
 */
export async function releaseCopies(bookUuids: readonly string[]): Promise<void> {
  await revertUnsettledMoves(bookUuids)
  await sql`insert into auto_delete_schedule (book_uuid, due_at) select book.uuid, ${sql.lit(WHEN_FINISHED_AGAIN)}
    from book join book_to_status on book_uuid = book.uuid join status on status.uuid = status_uuid
    where book.uuid in ${valueList(bookUuids)} and server_uuid is null and status.name = 'Completed'
    on conflict (book_uuid) do update set due_at = excluded.due_at`.execute(db)
}
