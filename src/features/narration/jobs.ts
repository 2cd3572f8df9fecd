import { logger } from '#app/core/logging/logger.ts'
import { insertIfParentsExist, logSkippedWrite, wroteRow } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'

/* Stores narration jobs. The row says that a book's narration is queued or running ("GENERATING"), or has failed. */

export type QueuedJob = { bookUuid: string; engine: string; voiceId: string }

const jobs = () => db.selectFrom('narrationJob').selectAll()
const updateJob = (bookUuid: string) =>
  db.updateTable('narrationJob').set({ updatedAt: new Date().toISOString() }).where('bookUuid', '=', bookUuid)

export const getNarrationJob = (bookUuid: string) =>
  jobs().where('bookUuid', '=', bookUuid).executeTakeFirst()

/** Returns the queue, oldest first. */
export const getActiveNarrationJobs = () =>
  jobs().where('status', '=', 'GENERATING').orderBy('createdAt').execute()

/** A job that is requested again keeps its position in the queue and its counts. */
export async function upsertNarrationJob(
  bookUuid: string,
  { engine, voiceId }: { engine: string; voiceId: string },
): Promise<void> {
  const values = { status: 'GENERATING', engine, voiceId, error: null } as const
  const written = await insertIfParentsExist(db, 'narrationJob', { bookUuid, ...values }, [
    { table: 'book', uuid: bookUuid },
  ])
    .onConflict((conflict) =>
      conflict.column('bookUuid').doUpdateSet({ ...values, updatedAt: new Date().toISOString() }),
    )
    .executeTakeFirst()
  if (!wroteRow(written)) logSkippedWrite('upsertNarrationJob', 'book')
}

export async function updateNarrationJobProgress(
  bookUuid: string,
  chaptersDone: number,
  chaptersTotal: number,
): Promise<void> {
  await updateJob(bookUuid).set({ chaptersDone, chaptersTotal }).execute()
}

/**
 * Returns false when the failure can't be stored, as on a full disk. The row then still says "GENERATING", and the job
 * continues once there is room.
 */
export async function failNarrationJob(bookUuid: string, error: string): Promise<boolean> {
  try {
    await updateJob(bookUuid)
      .set({ status: 'ERROR', error: syncErrorMessage(error) })
      .execute()
    return true
  } catch (cause) {
    logger.warn(`[narration] could not store the failure of ${bookUuid}: ${syncErrorMessage(cause)}`)
    return false
  }
}

export async function deleteNarrationJob(bookUuid: string): Promise<void> {
  await db.deleteFrom('narrationJob').where('bookUuid', '=', bookUuid).execute()
}
