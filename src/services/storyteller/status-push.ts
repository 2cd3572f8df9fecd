import { partition } from 'es-toolkit/array'
import pLimit from 'p-limit'
import { logger } from '#app/core/logging/logger.ts'
import { db } from '#app/database/handles.ts'
import type { Server } from '#app/database/servers/servers.ts'
import { statusSetAt, takeStatuses } from '#app/database/shelves/statuses.ts'
import { updateRows } from '#app/database/update-rows.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { failureCodeOf, stopsOtherRequests } from '#app/lib/errors/failure-code.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { localStatusName } from './book-import.ts'
import type { StorytellerBook } from './book-record.ts'
import { serverApi } from './server-api.ts'

/** A status that hasn't been sent for longer than this comes from an earlier version, which sent none. */
const UNSENT_AT_MOST_MS = 7 * 86_400_000
/** If the status was set more recently than this, the user knew the server's status. */
const JUST_SET_MS = 3_600_000
/** After this time, the device on which a status was set has sent it, or never will. */
const LEFT_TO_OTHERS_MS = 86_400_000
/** If it is unknown which side was changed last, the later status in this order wins. */
const FURTHEST_LAST = ['Unread', 'Reading', 'Completed']

/** Statuses that their server refused, such as one of a book that was just deleted there. They aren't sent again. */
const refused = new Set<string>()
const atOnce = pLimit(4)

const selectChanged = (serverUuid: string) =>
  db
    .selectFrom('bookToStatus')
    .innerJoin('book', 'book.uuid', 'bookToStatus.bookUuid')
    .innerJoin('status', 'status.uuid', 'bookToStatus.statusUuid')
    .leftJoin('status as before', 'before.uuid', 'bookToStatus.serverStatusUuid')
    .select([
      'bookToStatus.uuid',
      'bookToStatus.bookUuid',
      'bookToStatus.statusUuid',
      'book.serverBookUuid',
      'status.name',
      'before.name as theirsBefore',
      'bookToStatus.dirty',
      statusSetAt.as('setAt'),
    ])
    .where('book.serverUuid', '=', serverUuid)
    .where('book.serverBookUuid', 'is not', null)
    .where('bookToStatus.dirty', '<>', 'false')
    .$narrowType<{ serverBookUuid: string }>()
    .execute()

type Changed = Awaited<ReturnType<typeof selectChanged>>[number]

const versionOf = ({ uuid, serverBookUuid, statusUuid, setAt }: Changed) =>
  [uuid, serverBookUuid, statusUuid, setAt].join()

async function takeFromServer(changed: readonly Changed[], name: string): Promise<string[]> {
  const { uuid: statusUuid } = await db
    .selectFrom('status')
    .select('uuid')
    .where('name', '=', name)
    .executeTakeFirstOrThrow()
  return takeStatuses(changed.map(({ bookUuid }) => ({ bookUuid, statusUuid, setAt: null })))
}

/**
 * Sends the statuses that were changed here to their server. `records` is the server's current list. Until a status has
 * been sent, imports don't overwrite it. The server doesn't say when a status was set there. Returns the books that took
 * the server's status instead.
 */
export async function sendChangedStatuses(
  { uuid: serverUuid, lastSyncedAt }: Pick<Server, 'uuid' | 'lastSyncedAt'>,
  records: readonly StorytellerBook[],
  dispatch: AppDispatch,
): Promise<string[]> {
  const changed = await selectChanged(serverUuid)
  if (!changed.length) return []
  const now = Date.now()
  const held = new Map(records.map(({ uuid, status }) => [uuid, localStatusName(status?.name)]))
  function isOutdated({ setAt, name, theirsBefore, serverBookUuid }: Changed): boolean {
    const theirs = held.get(serverBookUuid) ?? ''
    if (FURTHEST_LAST.indexOf(theirs) <= FURTHEST_LAST.indexOf(name)) return false
    if (!theirsBefore) return setAt + UNSENT_AT_MOST_MS < (lastSyncedAt ?? now)
    // "Reading" on the server may only mean that this device has sent a position
    return theirs === 'Completed' && theirsBefore !== theirs && setAt + JUST_SET_MS < now
  }
  const [outdated, unsent] = partition(changed, isOutdated)
  const taken: string[] = []
  for (const [name, rows] of Map.groupBy(outdated, ({ serverBookUuid }) => held.get(serverBookUuid)!))
    taken.push(...(await takeFromServer(rows, name)))
  // Otherwise two devices could replace each other's status for ever
  const isLeftToOthers = ({ dirty, setAt, name, serverBookUuid }: Changed) =>
    dirty === 'elsewhere' && setAt + LEFT_TO_OTHERS_MS > now && held.get(serverBookUuid) !== name
  const due = unsent.filter((row) => !isLeftToOthers(row) && !refused.has(versionOf(row)))
  if (due.length) await send(serverUuid, due, held, dispatch)
  return taken
}

async function send(
  serverUuid: string,
  due: readonly Changed[],
  held: ReadonlyMap<string, string>,
  dispatch: AppDispatch,
): Promise<void> {
  const { listStatuses, updateStatus } = serverApi.endpoints
  let isAnswering = true
  const logFailure = (error: unknown) =>
    logger.warn(`[BookSync] ${serverUuid} did not take a reading status: ${syncErrorMessage(error)}`)

  async function sendOne(row: Changed, statuses: readonly { uuid: string; name: string }[]) {
    const { uuid, statusUuid, serverBookUuid: bookUuid, name } = row
    const theirs = statuses.find((status) => localStatusName(status.name) === name)
    if (!theirs || !isAnswering) return
    try {
      if (held.get(bookUuid) !== name)
        await dispatch(updateStatus.initiate({ serverUuid, bookUuid, statusUuid: theirs.uuid })).unwrap()
    } catch (error) {
      if (stopsOtherRequests(error)) isAnswering = false
      else if (failureCodeOf(error) !== 'unreachable') refused.add(versionOf(row))
      return logFailure(error)
    }
    // Unless the user has changed it again since it was sent
    await updateRows(db, 'bookToStatus', { uuid, statusUuid }, { dirty: 'false' })
  }

  try {
    const ask = { subscribe: false, forceRefetch: true }
    const statuses = await dispatch(listStatuses.initiate({ serverUuid }, ask)).unwrap()
    await atOnce.map(due, (row) => sendOne(row, statuses))
  } catch (error) {
    logFailure(error)
  }
}
