import pLimit from 'p-limit'
import { logger } from '#app/core/logging/logger.ts'
import { db } from '#app/database/handles.ts'
import { syncErrorMessage } from '#app/lib/error-text.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { localStatusName } from './book-import.ts'
import type { StorytellerBook } from './book-record.ts'
import { serverApi } from './server-api.ts'

/** Servers that refused a status. They aren't asked again before the app's next start. */
const refusing = new Set<string>()
const atOnce = pLimit(4)

const selectChanged = (serverUuid: string) =>
  db
    .selectFrom('bookToStatus')
    .innerJoin('book', 'book.uuid', 'bookToStatus.bookUuid')
    .innerJoin('status', 'status.uuid', 'bookToStatus.statusUuid')
    .select(['bookToStatus.uuid', 'bookToStatus.statusUuid', 'book.serverBookUuid', 'status.name'])
    .where('book.serverUuid', '=', serverUuid)
    .where('book.serverBookUuid', 'is not', null)
    .where('bookToStatus.dirty', '=', 'true')
    .$narrowType<{ serverBookUuid: string }>()
    .execute()

/**
 * Sends the reading statuses that were changed here to their server, whose list `records` is. Until it has them, imports
 * leave them alone.
 */
export async function sendChangedStatuses(
  serverUuid: string,
  records: readonly StorytellerBook[],
  dispatch: AppDispatch,
): Promise<void> {
  const changed = refusing.has(serverUuid) ? [] : await selectChanged(serverUuid)
  if (!changed.length) return
  const held = new Map(records.map(({ uuid, status }) => [uuid, localStatusName(status?.name)]))
  const { listStatuses, updateStatus } = serverApi.endpoints
  const ask = { subscribe: false, forceRefetch: true }
  try {
    const statuses = await dispatch(listStatuses.initiate({ serverUuid }, ask)).unwrap()
    await atOnce.map(changed, async ({ uuid, statusUuid, serverBookUuid: bookUuid, name }) => {
      const theirs = statuses.find((status) => localStatusName(status.name) === name)
      if (!theirs) return
      if (held.get(bookUuid) !== name)
        await dispatch(updateStatus.initiate({ serverUuid, bookUuid, statusUuid: theirs.uuid })).unwrap()
      // unless the reader has changed it again meanwhile
      await db
        .updateTable('bookToStatus')
        .set({ dirty: 'false' })
        .where('uuid', '=', uuid)
        .where('statusUuid', '=', statusUuid)
        .execute()
    })
  } catch (error) {
    const { status } = error as { status?: unknown }
    if (typeof status === 'number' && status < 500 && status !== 401) refusing.add(serverUuid)
    logger.warn(`[BookSync] ${serverUuid} did not take a reading status: ${syncErrorMessage(error)}`)
  }
}
