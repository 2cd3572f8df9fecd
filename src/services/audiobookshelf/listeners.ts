import { logger } from '#app/core/logging/logger.ts'
import { getServers, type Server } from '#app/database/servers/servers.ts'
import { syncSkipReason } from '#app/features/sources/sync-pacing.ts'
import { absSyncInProgress } from '#app/features/sources/syncs-in-progress.ts'
import { syncErrorMessage } from '#app/lib/error-text.ts'
import { obfuscateId } from '#app/lib/redaction.ts'
import { absSyncRequested } from '#app/store/actions.ts'
import { startAppListening } from '#app/store/listening.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { runAbsSync } from './sync-endpoints.ts'

export function startAudiobookshelfListeners(): void {
  const successTimes = new Map<string, number>()

  async function sync({ uuid: serverUuid }: Server, dispatch: AppDispatch) {
    const tag = obfuscateId(serverUuid)
    try {
      const { synced } = await runAbsSync(serverUuid, dispatch)
      logger.info(`[absSyncListener] ABS sync complete for ${tag}: ${synced} books synced`)
      successTimes.set(serverUuid, Date.now())
    } catch (error) {
      logger.warn(`[absSyncListener] ABS sync failed for ${tag}: ${syncErrorMessage(error)}`)
    }
  }

  startAppListening({
    actionCreator: absSyncRequested,
    async effect({ payload: request }, listener) {
      const servers = (await getServers()).filter(
        ({ uuid, provider, enabled }) =>
          provider === 'audiobookshelf_manual' &&
          (request.serverUuid ? uuid === request.serverUuid : enabled === 'true'),
      )
      if (!servers.length) return
      logger.info(`[absSyncListener] Found ${servers.length} ABS server(s), triggering sync`)
      for (const server of servers) {
        if (absSyncInProgress.has(server.uuid)) continue
        const skipped = syncSkipReason(request, {
          lastSyncedAt: server.lastSyncedAt,
          succeededAt: successTimes.get(server.uuid),
          hasFailed: server.uuid in listener.getState().library.serverSyncErrors,
          now: Date.now(),
        })
        if (skipped) logger.info(`[absSyncListener] Skipping ${obfuscateId(server.uuid)}${skipped}`)
        else void sync(server, listener.dispatch)
      }
    },
  })
}
