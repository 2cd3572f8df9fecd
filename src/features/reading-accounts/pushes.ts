import { logger } from '#app/core/logging/logger.ts'
import { hasListedKey } from '#app/database/shelves/reading-lists.ts'
import { getBookStatus } from '#app/database/shelves/statuses.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { loadMatchableEntry } from '#app/services/hardcover/links.ts'
import {
  HARDCOVER_STATUS,
  localDateString,
  progressCountsAsStarted,
  roleToHardcover,
  type SessionProgress,
  shouldSendProgress,
  statusToHardcover,
} from '#app/services/hardcover/rules.ts'
import { scheduleOutboxDrain } from './drain.ts'
import { roleForList } from './mapped-lists.ts'
import { enqueueOutbox, type OutboxChange, withdrawState } from './outbox.ts'
import { hardcoverAccount, type ListRole } from './queries.ts'
import { getTracking } from './tracking-preference.ts'

/**
 * Returns null unless the book's changes are sent to Hardcover. An unmatched book is matched when they are sent. `keys`
 * are those of all its copies: an imported one has none of its own.
 */
export async function trackable(bookUuid: string) {
  const account = await hardcoverAccount()
  if (!account) return null
  const [entry, tracking] = await Promise.all([loadMatchableEntry(bookUuid), getTracking(bookUuid)])
  return entry && !tracking.dontTrack ? { account, keys: entry.keys, tracking } : null
}

/**
 * Queues the changes in one write, so that closing the app can't lose some of them. Returns false when none are sent for
 * this book.
 */
export async function enqueueChanges(bookUuid: string, ...changes: OutboxChange[]): Promise<boolean> {
  const keys = changes.length > 0 && (await trackable(bookUuid))?.keys
  if (!keys) return false
  await enqueueOutbox({ bookKey: keys[0], bookUuid, copies: keys }, changes)
  scheduleOutboxDrain()
  return true
}

const stateToday = (statusId: number, at = Date.now()) => ({ statusId, date: localDateString(at), at })

export async function logFailure(what: string, work: () => Promise<unknown>): Promise<void> {
  await work().catch((error: unknown) =>
    logger.warn(`[reading-accounts] ${what} failed`, { error: syncErrorMessage(error) }),
  )
}

export const enqueueStatusPush = (bookUuid: string): Promise<void> =>
  logFailure('enqueue status', async () => {
    const status = await getBookStatus(bookUuid)
    const statusId = statusToHardcover(status?.name)
    if (statusId)
      await enqueueChanges(bookUuid, { kind: 'state', payload: stateToday(statusId), supersedes: ['revert'] })
    else if (status?.name === 'Unread') {
      await enqueueChanges(bookUuid, { kind: 'revert', payload: {}, supersedes: ['progress'] })
      // A waiting shelf of a list, such as "Want to Read", is still sent
      const { reading, read } = HARDCOVER_STATUS
      await withdrawState((await trackable(bookUuid))?.keys ?? [], reading, read)
    }
  })

export const enqueueRolePush = (bookUuid: string, role: ListRole): Promise<boolean> =>
  enqueueChanges(bookUuid, { kind: 'state', payload: stateToday(roleToHardcover(role)) })

/**
 * Queues the shelf of a book that was added to a list. Removing it later sends nothing, so that the reading history
 * stays.
 */
export const enqueueListPush = (bookUuid: string, listUuid: string): Promise<void> =>
  logFailure('enqueue list change', async () => {
    const account = await hardcoverAccount()
    const role = account && roleForList(account.options, listUuid)
    if (role) await enqueueRolePush(bookUuid, role)
  })

/**
 * Withdraws the shelf of a book that left its list before Hardcover was told, and sends its status in place of it. The
 * shelf stays while another person's copy on the same server is on the list: both have one key, and so one shelf.
 */
export const withdrawListPush = (bookUuid: string, listUuid: string): Promise<void> =>
  logFailure('withdraw list change', async () => {
    const book = await trackable(bookUuid)
    const role = book && roleForList(book.account.options, listUuid)
    if (!role || (await hasListedKey(listUuid, book.keys))) return
    if (await withdrawState(book.keys, roleToHardcover(role))) await enqueueStatusPush(bookUuid)
  })

/** Returns no changes before the book is started. */
export const progressChanges = (progress: SessionProgress | null, force: boolean): OutboxChange[] =>
  progress && Number.isFinite(progress.progression) && progress.progression > 0
    ? [{ kind: 'progress', payload: { ...progress, ...(force && { force }) }, supersedes: ['revert'] }]
    : []

/** With `force`, which means that the user asked for it, the settings and the minimum progress are ignored. */
export const enqueueProgressPush = (
  bookUuid: string,
  progress: SessionProgress,
  { force = false } = {},
): Promise<void> =>
  logFailure('enqueue progress', async () => {
    const book = await trackable(bookUuid)
    if (!book) return
    const isWanted = shouldSendProgress(book.account.options.progressSync, book.tracking.sendProgress)
    if (force || (isWanted && progressCountsAsStarted(progress)))
      await enqueueChanges(bookUuid, ...progressChanges(progress, force))
  })
