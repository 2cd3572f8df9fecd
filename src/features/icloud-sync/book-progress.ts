import { logger } from '#app/core/logging/logger.ts'
import { getBookPosition } from '#app/database/positions/positions.ts'
import type { SyncedPosition } from '#app/features/positions/device-rules.ts'
import type { CloudSyncStatus } from '#app/features/positions/server-sync/sync-messages.ts'
import { progressSyncedFromICloud } from '#app/store/actions.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { publishRecords } from './cloud-records.ts'
import { applyRemotePosition, pullProgressForBook, pushProgressForBook } from './records/positions.ts'

/** Applies a position even if the book is open, and tells the reader about it. Returns whether it was written. */
async function takeRemotePosition(
  bookUuid: string,
  remote: SyncedPosition,
  dispatch: AppDispatch,
): Promise<boolean> {
  const previous = (await getBookPosition(bookUuid))?.locator ?? null
  if (!(await applyRemotePosition(bookUuid, remote))) return false
  const next = (await getBookPosition(bookUuid))?.locator
  if (next) dispatch(progressSyncedFromICloud({ bookUuid, deviceName: remote.deviceName, previous, next }))
  return true
}

const statusOfPull = { disabled: 'off', unsyncable: 'no-identity', failed: 'failed' } as const

/** Applies the cloud's position of one book when it is further ahead. */
export async function pullBookProgress(bookUuid: string, dispatch: AppDispatch): Promise<CloudSyncStatus> {
  const pull = await pullProgressForBook(bookUuid)
  if (pull.status !== 'resolved') return statusOfPull[pull.status]
  const { decision } = pull
  if (decision.action !== 'take-remote' || !(await takeRemotePosition(bookUuid, decision.remote, dispatch)))
    return 'up-to-date'
  logger.info(`[icloud-sync] took remote position for ${bookUuid}: ${decision.reason}`)
  return 'moved'
}

/** Syncs one book in both directions. Called when the user asks for it. */
export async function syncBookProgressNow(bookUuid: string, dispatch: AppDispatch): Promise<CloudSyncStatus> {
  const status = await pullBookProgress(bookUuid, dispatch)
  if (status === 'up-to-date') await pushProgressForBook(bookUuid)
  if (status !== 'up-to-date' && status !== 'moved') return status
  try {
    await publishRecords()
    return status
  } catch (error) {
    logger.warn('[icloud-sync] could not publish', error)
    return 'failed'
  }
}
