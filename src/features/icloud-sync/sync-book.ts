import { sortBy } from 'es-toolkit/array'
import { isEqual } from 'es-toolkit/predicate'
import { logger } from '#app/core/logging/logger.ts'
import { getBookPosition } from '#app/database/positions/positions.ts'
import type { CloudSyncStatus } from '#app/features/positions/server-sync/sync-messages.ts'
import { siblingsOf } from '#app/features/positions/sibling-seeds.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { progressSyncedFromICloud } from '#app/store/actions.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { publishRecords } from './cloud-records.ts'
import { applyRemotePosition, pullProgressForBook, pushProgressForBook } from './records/positions.ts'

const statusOfPull = { disabled: 'off', unsyncable: 'no-identity', failed: 'failed' } as const

type Taken = {
  status: CloudSyncStatus
  move?: { deviceName: string; previous: Locator | null; next: Locator }
}

/**
 * Applies the cloud's positions of a book and its linked copies that are further ahead. Await this before the user goes to
 * a place of a closed book: those that are new here when it opens would replace that place.
 */
export async function takeFurtherPlaces(bookUuid: string): Promise<Taken> {
  const copies = [bookUuid, ...(await siblingsOf(bookUuid))]
  const pulls = await Promise.all(
    copies.map(async (copy) => ({ copy, pull: await pullProgressForBook(copy) })),
  )
  const decisions = pulls.flatMap(({ copy, pull }) =>
    pull.status === 'resolved' ? { copy, decision: pull.decision } : [],
  )
  const unresolved = pulls.flatMap(({ pull }) => (pull.status === 'resolved' ? [] : pull.status))
  // An imported copy is synced under the key of a linked one
  const failure = unresolved.find((status) => status !== 'unsyncable')
  if (failure || !decisions.length) return { status: statusOfPull[failure ?? 'unsyncable'] }

  const previous = await getBookPosition(bookUuid)
  const remotes = decisions.flatMap(({ copy, decision }) =>
    decision.action === 'take-remote' ? { copy, ...decision } : [],
  )
  let deviceName: string | undefined
  // The copy that was read last comes last, and the others follow it
  for (const { copy, remote, reason } of sortBy(remotes, [(each) => each.remote.timestamp]))
    if (await applyRemotePosition(copy, remote)) {
      logger.info(`[icloud-sync] took remote position for ${copy}: ${reason}`)
      deviceName = remote.deviceName
    }
  const next = await getBookPosition(bookUuid)
  if (!deviceName || !next || isEqual(next.locator, previous?.locator)) return { status: 'up-to-date' }
  return { status: 'moved', move: { deviceName, previous: previous?.locator ?? null, next: next.locator } }
}

/** Does the same for an open book, and tells the reader about it. */
export async function pullBookProgress(bookUuid: string, dispatch: AppDispatch): Promise<CloudSyncStatus> {
  const { status, move } = await takeFurtherPlaces(bookUuid)
  if (move) dispatch(progressSyncedFromICloud({ bookUuid, ...move }))
  return status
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
