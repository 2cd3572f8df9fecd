import { logger } from '#app/core/logging/logger.ts'
import { leavePhase } from '#app/core/performance/marks.ts'
import type { ServerProvider } from '#app/database/schema.ts'
import { getServer, getServers, type Server } from '#app/database/servers/servers.ts'
import {
  clearServerReauth,
  clearServerSyncError,
  serverSyncFinished,
  serverSyncStarted,
} from '#app/features/library/slice.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { failureCodeOf } from '#app/lib/errors/failure-code.ts'
import { obfuscateId } from '#app/lib/errors/redaction.ts'
import { type absSyncRequested, sourceSynced } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { reportSourceFailure, showSyncFailure } from './source-failures.ts'
import { syncSkipReason } from './sync-pacing.ts'
import { runningSyncEnded, syncsInProgress } from './syncs-in-progress.ts'

export type SyncResult = { synced: number; changed: boolean }
export type SyncPass = { force: boolean; phase: string; dispatch: AppDispatch }

const NOTHING_SYNCED: SyncResult = { synced: 0, changed: false }

/**
 * Returns the query function that syncs a server and shows its state. It resolves at once for a server that is being
 * synced, unless everything must be read again.
 */
export const syncQuery =
  (
    { provider, source }: { provider: ServerProvider; source: 'abs' | 'plex' },
    failureLabel: string,
    sync: (server: Server, pass: SyncPass) => Promise<SyncResult>,
  ) =>
  async (
    { serverUuid, force = false }: { serverUuid: string; force?: boolean },
    api: { dispatch: unknown },
  ) => {
    if (force) await runningSyncEnded(serverUuid)
    else if (syncsInProgress.has(serverUuid)) return { data: NOTHING_SYNCED }
    syncsInProgress.add(serverUuid)
    const dispatch = api.dispatch as AppDispatch
    dispatch(serverSyncStarted(serverUuid))
    const phase = `${source} ${serverUuid}`
    try {
      const server = await getServer(serverUuid)
      if (server.provider !== provider) return { data: NOTHING_SYNCED }
      const data = await sync(server, { force, phase, dispatch })
      dispatch(clearServerReauth(serverUuid))
      dispatch(clearServerSyncError(serverUuid))
      dispatch(sourceSynced({ serverUuid, provider }))
      return { data }
    } catch (error) {
      const message = syncErrorMessage(error)
      logger.warn(`${failureLabel}: ${message}`)
      reportSourceFailure(source, 'sync', serverUuid, error)
      await showSyncFailure(serverUuid, error, dispatch)
      return { error: { error: message, failureCode: failureCodeOf(error) } }
    } finally {
      syncsInProgress.delete(serverUuid)
      leavePhase(phase)
      dispatch(serverSyncFinished(serverUuid))
    }
  }

/** Syncs a source's servers when `requested` is dispatched, except those that were synced recently. */
export function startSyncListener(
  name: string,
  provider: ServerProvider,
  requested: typeof absSyncRequested,
  sync: (serverUuid: string, dispatch: AppDispatch) => Promise<SyncResult>,
): void {
  const label = `[${name.toLowerCase()}SyncListener]`
  const successTimes = new Map<string, number>()

  async function syncAndLog(serverUuid: string, dispatch: AppDispatch) {
    const tag = obfuscateId(serverUuid)
    try {
      const { synced } = await sync(serverUuid, dispatch)
      logger.info(`${label} ${name} sync complete for ${tag}: ${synced} books synced`)
      successTimes.set(serverUuid, Date.now())
    } catch (error) {
      logger.warn(`${label} ${name} sync failed for ${tag}: ${syncErrorMessage(error)}`)
    }
  }

  onAction(requested, async ({ payload: request }, listener) => {
    const servers = (await getServers()).filter(
      (server) =>
        server.provider === provider &&
        (request.serverUuid ? server.uuid === request.serverUuid : server.enabled === 'true'),
    )
    if (servers.length) logger.info(`${label} Found ${servers.length} ${name} server(s), triggering sync`)
    for (const { uuid, lastSyncedAt } of servers) {
      if (syncsInProgress.has(uuid)) continue
      const skipped = syncSkipReason(request, {
        lastSyncedAt,
        succeededAt: successTimes.get(uuid),
        hasFailed: uuid in listener.getState().library.serverSyncErrors,
        now: Date.now(),
      })
      if (skipped) logger.info(`${label} Skipping ${obfuscateId(uuid)}${skipped}`)
      else void syncAndLog(uuid, listener.dispatch)
    }
  })
}
