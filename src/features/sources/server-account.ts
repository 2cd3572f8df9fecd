import { decodeJsonObject } from '#app/database/json-columns.ts'
import { getServerDisplayName } from '#app/database/servers/provider-facts.ts'
import {
  type Account,
  accountIdOf,
  accountName,
  accountOf,
  isSameAccount,
} from '#app/database/servers/server-identity.ts'
import { findServer, NOTHING_SYNCED, updateServer } from '#app/database/servers/servers.ts'
import { releaseServerBooks } from '#app/features/downloads/unfinished.ts'
import { ExplainedError } from '#app/lib/errors/failure-code.ts'
import { runningSyncEnded } from './syncs-in-progress.ts'

/** The ids that the server gave the account and itself, as far as it tells them. */
export type AccountIds = Pick<Account, 'accountId' | 'instanceId'>

/**
 * Stores who is signed in to a server. Another account is another person: the books leave with the former one's places
 * and marks, which must not be sent to the new account. They come back when the former person signs in again. Call it
 * before the new login is stored.
 */
export async function setServerAccount(
  serverUuid: string,
  username: string | null,
  { accountId, instanceId }: AccountIds = {},
): Promise<void> {
  const server = await findServer(serverUuid)
  if (!server || (server.username === username && (accountId ?? null) === accountIdOf(server))) return
  const isSame = isSameAccount(accountOf(server), { account: accountName(username), accountId, instanceId })
  if (!isSame) {
    const { findKnownServer } = await import('./known-servers.ts')
    const known = await findKnownServer({
      ...server,
      username,
      accountId: accountId ?? undefined,
      instanceId: instanceId ?? undefined,
    })
    // The former person's books would leave, and the other's would be here twice. Plex has a row for each library
    if (known?.username && known.uuid !== serverUuid && server.provider !== 'plex_manual')
      throw new ExplainedError(
        'refused',
        `${username} has this server already: ${getServerDisplayName(known)}.`,
      )
    // It would bring the former person's books back. One of the hosted service can itself be waiting for this login
    if (server.managed !== 'true') await runningSyncEnded(serverUuid)
    await releaseServerBooks(serverUuid)
  }
  const told = {
    ...(isSame && decodeJsonObject(server.userPermissions)),
    ...(accountId && { accountId }),
    ...(instanceId && { instanceId }),
  }
  await updateServer(serverUuid, {
    username,
    userPermissions: Object.keys(told).length ? JSON.stringify(told) : null,
    ...(!isSame && { ...NOTHING_SYNCED, userPermissionsCheckedAt: null }),
  })
}
