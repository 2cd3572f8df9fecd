import { createAction } from '@reduxjs/toolkit'
import { findServer, getServers, type Server } from '#app/database/servers/servers.ts'
import { isPlayingChanged } from '#app/features/playback/playback-slice.ts'
import { runningSyncEnded } from '#app/features/sources/syncs-in-progress.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'
import { bookOrbitSyncRequested } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'

export const bookOrbitSyncCompleted = createAction<{ serverUuid: string }>('bookorbit/syncCompleted')

const LAUNCH_SYNC_INTERVAL_MS = 900_000
const SYNC_INTERVAL_MS = 120_000

/**
 * Returns whether to sync a server. A request for this server always syncs it; one for all servers skips it if it was
 * synced recently.
 */
function isBookOrbitSyncDue(
  server: Pick<Server, 'uuid' | 'provider' | 'enabled' | 'lastSyncedAt'>,
  { serverUuid, reason }: { serverUuid?: string; reason?: string },
): boolean {
  if (server.provider !== 'bookorbit_manual' || server.enabled !== 'true') return false
  if (serverUuid) return serverUuid === server.uuid
  const interval = reason === 'launch' ? LAUNCH_SYNC_INTERVAL_MS : SYNC_INTERVAL_MS
  return hasPassed(interval, server.lastSyncedAt)
}

export function startBookOrbitListeners(): void {
  onAction(bookOrbitSyncRequested, async ({ payload }, { dispatch }) => {
    // The running sync may have missed the change for which this one is requested
    if (payload.serverUuid) await runningSyncEnded(payload.serverUuid)
    for (const server of await getServers())
      if (isBookOrbitSyncDue(server, payload))
        await (await import('./library/sync.ts')).runBookOrbitSync(dispatch, server.uuid)
  })
  // A book that was restored at launch plays without having been opened
  onAction(isPlayingChanged, async ({ payload }, store) => {
    const serverUuid = store.getState().playback.tracks[0]?.streamAuth?.serverUuid
    if (payload.isPlaying && serverUuid && (await findServer(serverUuid))?.provider === 'bookorbit_manual')
      (await import('./library/streams.ts')).keepStreamSignedIn(serverUuid, store.dispatch)
  })
  onAction(bookOrbitSyncCompleted, async ({ payload }) =>
    (await import('./requests/notifications.ts')).checkRequestNotifications(payload.serverUuid),
  )
}
