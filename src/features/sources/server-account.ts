import { isSameAccount } from '#app/database/servers/server-identity.ts'
import { findServer, NOTHING_SYNCED, updateServer } from '#app/database/servers/servers.ts'
import { releaseServerBooks } from '#app/features/downloads/unfinished.ts'

/**
 * Stores who is signed in to a server. Another account is another person: the books leave with the former one's places
 * and marks, which must not be sent to the new account. They come back when the former person signs in again.
 */
export async function setServerAccount(serverUuid: string, username: string | null): Promise<void> {
  const server = await findServer(serverUuid)
  if (!server || server.username === username) return
  const isSame = isSameAccount(server.username, username)
  if (!isSame) await releaseServerBooks(serverUuid)
  await updateServer(serverUuid, {
    username,
    ...(!isSame && { ...NOTHING_SYNCED, userPermissions: null, userPermissionsCheckedAt: null }),
  })
}
