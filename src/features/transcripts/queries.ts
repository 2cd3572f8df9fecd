import { insertIfParentsExist, logSkippedWrite, wroteRow } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'
import { readRow } from '#app/database/read-row.ts'
import type { TableRow } from '#app/database/schema.ts'

type Row = TableRow<'audiobookTranscript'>
export type TranscriptStatus = Row['status']

export const getAudiobookTranscript = async (bookUuid: string): Promise<Row | null> =>
  (await db
    .selectFrom('audiobookTranscript')
    .selectAll()
    .where('bookUuid', '=', bookUuid)
    .executeTakeFirst()) ?? null

/** Returns the audiobooks whose transcript the user has asked for, and which wasn't complete when it was last looked at. */
export async function getWantedTranscripts(): Promise<string[]> {
  const wanted = await db
    .selectFrom('audiobookTranscript')
    .innerJoin('book', 'book.uuid', 'bookUuid')
    .select('bookUuid')
    .where('origin', '=', 'user')
    .where('status', 'in', ['QUEUED', 'RUNNING'])
    .execute()
  return wanted.map(({ bookUuid }) => bookUuid)
}

/** Returns the language for the recognizer, which otherwise has to guess it. */
export const getSpokenLanguage = async (audioBookUuid: string): Promise<string | null> =>
  (await readRow('book', { uuid: audioBookUuid }, 'language'))?.language ?? null

/** A complete transcript never changes again. */
const updateUnfinished = (bookUuid: string) =>
  db.updateTable('audiobookTranscript').where('bookUuid', '=', bookUuid).where('status', '!=', 'COMPLETE')

/** Once the user has asked for a transcript, its origin stays "user". */
export async function requestAudiobookTranscript(
  bookUuid: string,
  request: Pick<Row, 'status' | 'origin'>,
): Promise<void> {
  const row = await getAudiobookTranscript(bookUuid)
  if (!row) {
    const inserted = await insertIfParentsExist(db, 'audiobookTranscript', { bookUuid, ...request }, [
      { table: 'book', uuid: bookUuid },
    ])
      .onConflict((conflict) => conflict.doNothing())
      .executeTakeFirst()
    if (!wroteRow(inserted)) logSkippedWrite('requestAudiobookTranscript', 'book')
    return
  }
  const origin = row.origin === 'user' ? 'user' : request.origin
  if (row.status !== request.status || row.origin !== origin)
    await updateUnfinished(bookUuid)
      .set({ status: request.status, origin, error: null, updatedAt: new Date().toISOString() })
      .execute()
}

/** Returns the resulting status, or null when the book has no record. */
export async function recordAudiobookTranscriptProgress(
  bookUuid: string,
  { stored, total }: { stored: number; total: number },
  override?: { status: TranscriptStatus; error?: string },
): Promise<TranscriptStatus | null> {
  const row = await getAudiobookTranscript(bookUuid)
  if (!row || row.status === 'COMPLETE') return row?.status ?? null
  const complete = total > 0 && stored >= total
  const status = complete ? 'COMPLETE' : (override?.status ?? row.status)
  const error = complete ? null : (override?.error ?? row.error)
  const now = new Date().toISOString()
  if (
    status !== row.status ||
    error !== row.error ||
    stored !== row.chunksStored ||
    total !== row.chunksTotal
  )
    await updateUnfinished(bookUuid)
      .set({
        status,
        error,
        chunksStored: stored,
        chunksTotal: total,
        updatedAt: now,
        completedAt: complete ? now : null,
      })
      .execute()
  return status
}

export async function deleteAudiobookTranscript(bookUuid: string): Promise<void> {
  await db.deleteFrom('audiobookTranscript').where('bookUuid', '=', bookUuid).execute()
}
