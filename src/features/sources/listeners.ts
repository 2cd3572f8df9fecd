import { clearServerReauth, clearServerSyncError } from '#app/features/library/slice.ts'
import { startAppListening } from '#app/store/listening.ts'
import { startTellingOwnServers } from './own-servers.ts'
import { deleteServerCredentials } from './server-credentials.ts'
import { serversEndpoints } from './server-endpoints.ts'
import { syncServerByProvider } from './sync-dispatch.ts'

export function startSourceListeners(): void {
  startTellingOwnServers()
  startAppListening({
    matcher: serversEndpoints.endpoints.deleteServer.matchFulfilled,
    async effect({ meta }, { dispatch }) {
      const { uuid } = meta.arg.originalArgs
      dispatch(clearServerReauth(uuid))
      dispatch(clearServerSyncError(uuid))
      await deleteServerCredentials(uuid)
    },
  })
  startAppListening({
    matcher: serversEndpoints.endpoints.setServerEnabled.matchFulfilled,
    async effect({ payload: server }, { dispatch }) {
      if (server.enabled === 'true') await syncServerByProvider(dispatch, server.provider, server.uuid)
    },
  })
}
