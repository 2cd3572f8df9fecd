import { uniqBy } from 'es-toolkit/array'
import { LECTERN_CLOUD_ENABLED } from '#app/core/build-flags.ts'
import { logger } from '#app/core/logging/logger.ts'
import { listSourceServersForBooks } from '#app/database/links/entry-members.ts'
import type { ServerProvider } from '#app/database/schema.ts'
import { getServerCapabilitiesOrDefault } from '#app/database/servers/capabilities.ts'
import { speaksStoryteller } from '#app/database/servers/provider-facts.ts'
import type { Server } from '#app/database/servers/servers.ts'
import { forgetServerCovers } from '#app/features/covers/forget-covers.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { clearDiskCache } from '#app/platform/display/images.ts'
import { loadProvider } from '#app/services/providers.ts'
import { absSyncRequested, bookOrbitSyncRequested, plexSyncRequested } from '#app/store/actions.ts'
import type { AppDispatch } from '#app/store/types.ts'

/** Reads everything of a server again, also what hasn't changed since the last sync, and its covers. */
export async function syncWholeServer(
  dispatch: AppDispatch,
  provider: ServerProvider,
  serverUuid: string,
): Promise<void> {
  await (await loadProvider(provider))?.sync(serverUuid, dispatch, { force: true })
  if (!(await forgetServerCovers(serverUuid))) await clearDiskCache()
}

/** Syncs one server. Never rejects: a failure is logged. */
export async function syncServerByProvider(
  dispatch: AppDispatch,
  provider: ServerProvider,
  serverUuid: string,
  force = false,
): Promise<void> {
  try {
    if (force) await syncWholeServer(dispatch, provider, serverUuid)
    else await (await loadProvider(provider))?.sync(serverUuid, dispatch)
  } catch (error) {
    logger.warn(`[syncServer] sync failed for ${serverUuid} (${provider}): ${syncErrorMessage(error)}`)
  }
}

const canSync = async (provider: ServerProvider) =>
  (await (await loadProvider(provider))?.canSync?.()) ?? true

/** Syncs the servers that hold these books or their linked copies. Never rejects. */
export async function refreshSourcesOfBooks(
  dispatch: AppDispatch,
  bookUuids: readonly string[],
): Promise<void> {
  try {
    const servers = uniqBy(await listSourceServersForBooks(bookUuids), ({ serverUuid }) => serverUuid)
    const plan = []
    for (const server of servers)
      if (server.enabled === 'true' && (await canSync(server.provider))) plan.push(server)
    logger.info(
      `[scopedRefresh] ${bookUuids.length} books, ${plan.length} sources: ${plan.map(({ provider }) => provider).join(', ')}`,
    )
    await Promise.all(
      plan.map(({ provider, serverUuid }) => syncServerByProvider(dispatch, provider, serverUuid)),
    )
  } catch (error) {
    logger.warn(`[scopedRefresh] failed: ${syncErrorMessage(error)}`)
  }
}

/** Returns true for servers that send their whole list in one request: they are synced whenever a screen opens. */
export const listsBooksOnRefresh = ({ provider, capabilities }: Server): boolean =>
  speaksStoryteller(provider) &&
  getServerCapabilitiesOrDefault(capabilities).cloudSync &&
  (provider !== 'lectern_cloud' || LECTERN_CLOUD_ENABLED)

async function refreshServer(dispatch: AppDispatch, server: Server, byUser: boolean): Promise<void> {
  if (server.provider === 'opds_manual')
    return (await loadProvider(server.provider))?.startIndexing?.(server, dispatch)
  const isDue = listsBooksOnRefresh(server) || (byUser && server.provider === 'patreon_manual')
  if (isDue && server.enabled === 'true' && (await canSync(server.provider)))
    await (await loadProvider(server.provider))?.sync(server.uuid, dispatch)
}

/** Syncs all sources. Those with their own schedule are synced only when the user asks. Never rejects. */
export async function refreshAllSources(
  dispatch: AppDispatch,
  servers: readonly Server[],
  { byUser }: { byUser: boolean },
): Promise<void> {
  if (byUser)
    for (const requested of [absSyncRequested, bookOrbitSyncRequested, plexSyncRequested])
      dispatch(requested({ reason: 'refresh' }))
  await Promise.all(
    servers.map((server) =>
      refreshServer(dispatch, server, byUser).catch((error: unknown) => {
        const host = URL.parse(server.baseUrl)?.hostname ?? server.baseUrl
        const status = isRecord(error) && /string|number/.test(typeof error.status) ? error.status : error
        logger.warn(
          `[sync] ${server.name || 'Unknown server'} @ ${host} did not refresh (${syncErrorMessage(status)})`,
        )
      }),
    ),
  )
}
