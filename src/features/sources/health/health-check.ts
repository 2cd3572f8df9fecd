import { withTimeout } from 'es-toolkit/promise'
import { logger } from '#app/core/logging/logger.ts'
import { isMissingTable } from '#app/database/connection/sqlite-errors.ts'
import {
  deleteServerConnection,
  listAllServerConnections,
  listServerConnections,
  type ServerConnection,
  setActiveServerConnection,
  updateServerConnection,
  upsertPrimaryServerConnection,
} from '#app/database/servers/connections.ts'
import {
  ensureDefaultServerLibraries,
  listAllServerLibraries,
  listServerLibraries,
} from '#app/database/servers/libraries.ts'
import { getServer, getServers, type Server, updateServer } from '#app/database/servers/servers.ts'
import {
  accessTokenOf,
  loginAddressTest,
  readBasicCredentials,
} from '#app/features/sources/server-credentials.ts'
import { failureCodeOf } from '#app/lib/errors/failure-code.ts'
import {
  applyHysteresis,
  selectBestConnection,
  type ConnectionKind,
  parseHealthStatus,
  type ServerHealthSummary,
  summarizeServerHealth,
} from './health-rules.ts'
import type { ConnectionProbeResult } from './probe.ts'

const isHosted = (server: Server) => server.provider === 'lectern_cloud'

/** Returns the addresses that the Plex account lists for the server, with their kinds. */
function listedAddresses({ plexConnections }: Server): Map<string, ConnectionKind> {
  const listed = Array.isArray(plexConnections) ? plexConnections : []
  return new Map(listed.map(({ uri, relay, local }) => [uri, relay ? 'relay' : local ? 'local' : 'remote']))
}

/** Creates a row for each listed address, and for the base address of a server that has no other. */
async function ensureConnections(server: Server): Promise<ServerConnection[]> {
  const stored = await listServerConnections(server.uuid)
  const missing = [...listedAddresses(server).keys()].filter((url) => !stored.some((row) => row.url === url))
  if (!stored.length && !missing.length && server.baseUrl) missing.push(server.baseUrl)
  for (const url of missing) await upsertPrimaryServerConnection({ serverUuid: server.uuid, url })
  return missing.length ? listServerConnections(server.uuid) : stored
}

const TOKEN_LIMIT_MS = 5000
/**
 * Returns undefined when the token must be renewed and the server doesn't answer: its present address may be the one that
 * is dead. Then nothing is known about the sign-in.
 */
const readToken = (server: Server): Promise<string | null | undefined> =>
  withTimeout(() => accessTokenOf(server), TOKEN_LIMIT_MS).catch((error: unknown) =>
    failureCodeOf(error) === 'unreachable' ? undefined : null,
  )

async function probeAndStore(
  server: Server,
  connection: ServerConnection,
  immediate: boolean,
): Promise<ConnectionProbeResult> {
  const mayReceiveLogin = (await loginAddressTest(server.uuid))(connection.url)
  const accessToken = mayReceiveLogin ? await readToken(server) : null
  const { probeConnection } = await import('./probe.ts')
  const probe = await probeConnection({
    provider: server.provider,
    url: connection.url,
    healthCheckUrl: connection.healthCheckUrl,
    accessToken,
    verifyCredential: accessToken !== undefined,
    basicAuth:
      mayReceiveLogin && server.provider === 'opds_manual' ? await readBasicCredentials(server) : null,
    kind: listedAddresses(server).get(connection.url) ?? (connection.kind === 'relay' ? 'relay' : undefined),
    expectedIdentity: server.plexMachineIdentifier,
  })
  const previous = { ...connection, lastStatus: parseHealthStatus(connection.lastStatus) }
  // The hosted server has only one address, so each answer is taken at once
  const isTaken = immediate || isHosted(server)
  const { lastStatus, ...counts } = applyHysteresis({ previous, observed: probe.status, immediate: isTaken })
  await updateServerConnection(connection.uuid, {
    ...counts,
    lastStatus: lastStatus === connection.lastStatus ? undefined : lastStatus,
    lastLatencyMs: probe.latencyMs,
    lastHttpStatus: probe.httpStatus,
    lastCheckedAt: probe.timestamp,
    lastError: probe.error,
    kind: probe.kind,
    identityVerified: probe.identityVerified === null ? undefined : probe.identityVerified ? 1 : 0,
  })
  return probe
}

/**
 * Probes every address of a server and switches to the best one. With `forceActive`, a single answer changes the
 * status.
 */
export async function checkServerConnectionsHealth({
  serverUuid,
  forceActive = false,
}: {
  serverUuid: string
  forceActive?: boolean
}): Promise<ServerHealthSummary> {
  const server = await getServer(serverUuid)
  await ensureDefaultServerLibraries({ serverUuid, provider: server.provider })
  const addresses = await ensureConnections(server)
  await Promise.all(addresses.map((connection) => probeAndStore(server, connection, forceActive)))

  const connections = await listServerConnections(serverUuid)
  // An address from a backup or from another device gets the login only after the user switches it on here
  const mayReceiveLogin = await loginAddressTest(serverUuid)
  const usable = connections.filter(({ url }) => mayReceiveLogin(url))
  const pinned = usable.filter(
    ({ url, lastStatus }) => url === server.pinnedConnectionUri && lastStatus === 'connected',
  )
  const best = selectBestConnection(pinned) ?? selectBestConnection(usable)
  if (best && (forceActive || best.isActive !== 'true')) {
    await setActiveServerConnection({ serverUuid, connectionUuid: best.uuid })
    if (!isHosted(server)) await updateServer(serverUuid, { baseUrl: best.url })
  }
  return summarizeServerHealth(serverUuid, connections, await listServerLibraries(serverUuid))
}

/** Switches a server that doesn't answer to another of its addresses. Returns null when it isn't there either. */
export async function findAtOtherAddress({ uuid: serverUuid, baseUrl }: Server): Promise<Server | null> {
  const usable = (await listServerConnections(serverUuid)).filter(({ enabled }) => enabled === 'true')
  if (usable.length < 2) return null
  await checkServerConnectionsHealth({ serverUuid, forceActive: true })
  const server = await getServer(serverUuid)
  return server.baseUrl === baseUrl ? null : server
}

/** Probes one address and stores the answer. Doesn't switch the server to it. */
export async function testServerConnection({
  serverUuid,
  connectionUuid,
}: {
  serverUuid: string
  connectionUuid: string
}): Promise<Pick<ConnectionProbeResult, 'status' | 'latencyMs'>> {
  const server = await getServer(serverUuid)
  const connection = (await listServerConnections(serverUuid)).find(({ uuid }) => uuid === connectionUuid)
  if (!connection) throw new Error('Connection not found')
  const { status, latencyMs } = await probeAndStore(server, connection, true)
  return { status, latencyMs }
}

export async function listServerHealth(): Promise<ServerHealthSummary[]> {
  const orNone = (error: unknown) => {
    if (!isMissingTable(error, 'server_')) throw error
    logger.warn('Server health tables are not available yet; returning fallback statuses', error)
    return []
  }
  const [servers, connections, libraries] = await Promise.all([
    getServers(),
    listAllServerConnections().catch(orNone),
    listAllServerLibraries().catch(orNone),
  ])
  return servers.map(({ uuid }) => {
    const isOwn = ({ serverUuid }: { serverUuid: string }) => serverUuid === uuid
    return summarizeServerHealth(uuid, connections.filter(isOwn), libraries.filter(isOwn))
  })
}

/** Makes this the only address of the hosted server. */
export async function syncManagedServerConnection({
  serverUuid,
  baseUrl,
}: {
  serverUuid: string
  baseUrl: string
}): Promise<void> {
  const primary = await upsertPrimaryServerConnection({ serverUuid, url: baseUrl })
  for (const { uuid } of await listServerConnections(serverUuid))
    if (uuid !== primary.uuid) await deleteServerConnection(uuid)
}
