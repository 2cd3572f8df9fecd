import { getActiveServerConnection } from '#app/database/servers/connections.ts'
import { PROVIDER_FACTS } from '#app/database/servers/provider-facts.ts'
import { getServers } from '#app/database/servers/servers.ts'
import {
  clearServerReauth,
  clearServerSyncError,
  markServerNeedsReauth,
} from '#app/features/library/slice.ts'
import { migrationsComplete } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { checkServerNow } from './health/connection-endpoints.ts'
import { isServerDown, parseHealthStatus } from './health/health-rules.ts'
import { startTellingOwnServers } from './own-servers.ts'
import { accessTokenOf, invalidateServerToken } from './server-credentials.ts'
import { serversEndpoints } from './server-endpoints.ts'
import { syncServerByProvider } from './sync-dispatch.ts'

/**
 * Marks servers that came from another device and were never signed in to on this one. Without the mark, Home would be
 * empty and not say why.
 */
async function markServersAwaitingFirstLogin(dispatch: AppDispatch) {
  for (const server of await getServers()) {
    if (!PROVIDER_FACTS[server.provider].needsLogin || server.managed === 'true') continue
    if (server.enabled === 'false' || server.lastSyncedAt) continue
    // A source that can't return its token reports that itself
    const hasToken = await accessTokenOf(server).then(Boolean, () => true)
    if (!hasToken) dispatch(markServerNeedsReauth(server.uuid))
  }
}

export function startSourceListeners(): void {
  startTellingOwnServers()
  onAction(migrationsComplete, (_, { dispatch }) => markServersAwaitingFirstLogin(dispatch))
  onAction(serversEndpoints.endpoints.deleteServer.matchFulfilled, ({ meta }, { dispatch }) => {
    const { uuid } = meta.arg.originalArgs
    dispatch(clearServerReauth(uuid))
    dispatch(clearServerSyncError(uuid))
    // A server with the same id can come from another device, at another address
    invalidateServerToken(uuid, dispatch)
  })
  onAction(
    serversEndpoints.endpoints.setServerEnabled.matchFulfilled,
    async ({ payload: server }, { dispatch }) => {
      if (server.enabled === 'true') await syncServerByProvider(dispatch, server.provider, server.uuid)
    },
  )
  // Every source dispatches this after a successful sync, when a status from an earlier check can be outdated
  onAction(clearServerSyncError, async ({ payload: serverUuid }, { dispatch }) => {
    const connection = await getActiveServerConnection(serverUuid)
    if (isServerDown(parseHealthStatus(connection?.lastStatus))) await checkServerNow(serverUuid, dispatch)
  })
}
