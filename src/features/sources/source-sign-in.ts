import { logger } from '#app/core/logging/logger.ts'
import type { Server } from '#app/database/servers/servers.ts'
import { requeueSignInFailedDownloads } from '#app/features/downloads/queries.ts'
import { advanceDownloadQueue } from '#app/features/downloads/queue.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import type { AppDispatch } from '#app/store/types.ts'

export type SsoProvider = { slug: string; name: string }
export type LoginOptions = { passwordLoginEnabled: boolean; providers: readonly SsoProvider[] }

export type SignInForm = {
  /** Trimmed; empty when none was typed. */
  username: string
  password: string
  /** The single sign-on that the user chose in place of the password. */
  ssoSlug?: string
}

/** Thrown when the server refuses the typed name or password. */
export class WrongLoginError extends Error {
  override name = 'WrongLoginError'
  constructor(cause: unknown) {
    super('The username or password is wrong.', { cause })
  }
}

/** A server that accepted the form. Nothing of it is stored yet. */
export type AcceptedServer = {
  /** The address to store, when it isn't the typed one. */
  baseUrl?: string
  /** The server's own id, which is the same at each of its addresses. */
  instanceId?: string
  /** The server's own id of the account, which stays when it is renamed. */
  accountId?: string
  /** For a source without such ids: tells whether a server that is here is the same, at another address. */
  isSame?: (server: Server) => Promise<boolean>
  username?: string
  /** Called once the server's row exists: stores the credentials and starts the first sync. */
  finish: (dispatch: AppDispatch) => Promise<void>
  /** Called when the row could not be created. Its failure is ignored. */
  abandon?: () => Promise<unknown>
}

type SignedInAgain = Pick<AcceptedServer, 'instanceId' | 'accountId'> & {
  /** The account that signed in, when it isn't the typed one. */
  username?: string
  /**
   * Called once the account is stored: stores the credentials and starts the sync. Not before, because the former
   * account's places must not be sent with the new credentials.
   */
  finish: (dispatch: AppDispatch) => Promise<void>
}

/**
 * What each source implements for the sign-in forms. A rejection is shown to the user; null means that the user
 * cancelled.
 */
export type SourceSignIn = {
  loginOptions?: (baseUrl: string) => Promise<LoginOptions>
  /** Checks the address and the credentials of a new server, which will get this uuid. */
  connect: (server: { uuid: string; baseUrl: string }, form: SignInForm) => Promise<AcceptedServer | null>
  /** Checks new credentials for an existing server. */
  signInAgain: (server: Server, form: SignInForm) => Promise<SignedInAgain | null>
}

/**
 * Retries the downloads that the server had refused without a sign-in, and at once those that wait for their next attempt:
 * the user may have signed in at a new address. Never rejects.
 */
export async function retryRefusedDownloads(serverUuid: string, dispatch: AppDispatch): Promise<void> {
  try {
    await requeueSignInFailedDownloads(serverUuid)
    await advanceDownloadQueue(dispatch, { reason: 'signed in again', ignoreBackoff: true })
  } catch (error) {
    logger.warn(`[ServerSignIn] could not requeue refused downloads: ${syncErrorMessage(error)}`)
  }
}
