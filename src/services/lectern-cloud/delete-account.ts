import { supportEmail } from '#app/core/build-flags.ts'
import { logger } from '#app/core/logging/logger.ts'
import { findServer } from '#app/database/servers/servers.ts'
import { LECTERN_CLOUD_SERVER_UUID } from '#app/database/servers/sources.ts'
import { serversEndpoints } from '#app/features/sources/server-endpoints.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { secureStore } from '#app/platform/storage/secure-store.ts'
import { IN_BROWSER } from '#app/platform/system.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { invalidateLecternCloud, orchestratorAccessToken, requestSession } from './connection.ts'
import { clientConfig, deleteAccount, LecternCloudApiError } from './orchestrator.ts'
import { getLecternUserUuid, KEYS_CLEARED_ON_DELETE, markLecternCloudDeleted } from './session-store.ts'

export type DeletionOutcome = { kind: 'deleted'; booksDeleted: number } | { kind: 'nothing' }

/** Removes the hosted server from this device. Downloaded books stay, as books of the device. */
async function forgetLecternCloud(dispatch: AppDispatch): Promise<void> {
  // First, so that a refused request doesn't create a new account
  await markLecternCloudDeleted()
  const uuid = LECTERN_CLOUD_SERVER_UUID
  if (await findServer(uuid)) {
    const { error } = await dispatch(serversEndpoints.endpoints.deleteServer.initiate({ uuid }))
    if (error) throw new Error(syncErrorMessage(error))
  }
  for (const key of KEYS_CLEARED_ON_DELETE) await secureStore.remove(key)
  invalidateLecternCloud(dispatch)
}

/**
 * The token is the only proof of identity. Without it, the service would answer that there is nothing to delete. After a
 * lost session, a new one is therefore requested, and not used if it belongs to another account.
 */
async function proofOfAccount(): Promise<string | null> {
  const accessToken = await orchestratorAccessToken(clientConfig())
  if (accessToken || !(await findServer(LECTERN_CLOUD_SERVER_UUID))) return accessToken
  // Stored, the other account would be the one that the next attempt deletes
  const { session, lecternUserUuid } = await requestSession()
  if (session && lecternUserUuid === (await getLecternUserUuid())) return session.accessToken
  throw new LecternCloudApiError(401, 'unauthorized', 'The account could not be confirmed')
}

export async function deleteLecternCloudAccount(dispatch: AppDispatch): Promise<DeletionOutcome> {
  const config = clientConfig()
  const accessToken = await proofOfAccount()
  const { deleted, booksDeleted, correlationId } = await deleteAccount(config, { accessToken })
  await forgetLecternCloud(dispatch)
  logger.info('Lectern Cloud account deletion', { deleted, correlationId })
  return deleted ? { kind: 'deleted', booksDeleted } : { kind: 'nothing' }
}

export function deletionDoneMessage(outcome: DeletionOutcome): string {
  if (outcome.kind === 'nothing')
    return `There was no Lectern Cloud account to delete for this ${IN_BROWSER ? 'computer' : 'Apple Account'}.`
  const count = outcome.booksDeleted
  if (!(count > 0)) return 'Your Lectern Cloud account is deleted.'
  const books = count === 1 ? '1 book' : `${count.toLocaleString('en-US')} books`
  return `Your Lectern Cloud account and ${books} stored in it are deleted.`
}

export function deletionErrorMessage(failure: unknown): string {
  if (!(failure instanceof LecternCloudApiError))
    return (
      (failure instanceof Error && failure.message) || 'Something went wrong. Nothing was deleted. Try again.'
    )
  switch (failure.code) {
    case 'network_error':
      return 'Lectern Cloud could not be reached. Check your connection and try again.'
    case 'os_unsupported':
      return 'Lectern Cloud needs iOS 18.4 or later to confirm your account.'
    case 'unauthorized':
    case 'invalid_assertion':
      return `${IN_BROWSER ? 'Lectern Cloud' : 'The App Store'} could not confirm this account. Try again, or email ${supportEmail()}.`
    case 'rate_limited':
      return 'Too many tries. Wait a minute and try again.'
    default:
      return 'Lectern Cloud could not delete the account right now. Nothing was deleted. Try again in a few minutes.'
  }
}
