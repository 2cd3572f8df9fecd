import { logger } from '#app/core/logging/logger.ts'
import { findServer, setServerUserPermissions } from '#app/database/servers/servers.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { parseStorytellerPermissions, permissionsAreStale, storytellerAccountId } from './permissions.ts'
import { serverApi } from './server-api.ts'

const refreshesInFlight = new Set<string>()

/** Updates the user's rights on a self-hosted server, by default only when the stored ones are old. Never rejects. */
export async function refreshPermissions(
  serverUuid: string,
  dispatch: AppDispatch,
  { always = false } = {},
): Promise<void> {
  if (refreshesInFlight.has(serverUuid)) return
  refreshesInFlight.add(serverUuid)
  try {
    const server = await findServer(serverUuid)
    if (server?.provider !== 'storyteller_manual') return
    if (!always && !permissionsAreStale(server.userPermissionsCheckedAt)) return
    const request = dispatch(
      serverApi.endpoints.getCurrentUser.initiate({ serverUuid }, { forceRefetch: true }),
    )
    const user = await request.unwrap().finally(() => request.unsubscribe())
    const permissions = parseStorytellerPermissions(user)
    await setServerUserPermissions(
      serverUuid,
      permissions && JSON.stringify({ ...permissions, accountId: storytellerAccountId(user) }),
    )
    logger.info('[storyteller-permissions] read', { serverUuid, ...permissions })
  } catch (error) {
    logger.info('[storyteller-permissions] could not read', { serverUuid, error: syncErrorMessage(error) })
  } finally {
    refreshesInFlight.delete(serverUuid)
  }
}
