import { logger } from '#app/core/logging/logger.ts'
import type { PlexConnection } from '#app/database/schema.ts'
import { type Server, updateServer } from '#app/database/servers/servers.ts'
import { probeConnection } from '#app/features/sources/health/probe.ts'
import { loginAddressTest } from '#app/features/sources/server-credentials.ts'
import { parsePlexConnections, type PlexContainer, type PlexDirectory } from './records.ts'
import { plexFetch } from './transport.ts'

/*
 * Finds the address at which a Plex server can be reached. It has several, and which of them work depends on the
 * device's network.
 */

const PROBE_TIMEOUT_MS = 5000
const SECTIONS_TIMEOUT_MS = 6000

/** Returns the first address that answers normally, else the first that answers slowly, else null. */
async function resolveConnection(
  connections: readonly PlexConnection[],
  server: Server,
  accessToken: string,
) {
  const degraded: string[] = []
  const probes = connections.map(async ({ uri }) => {
    const probe = { provider: 'plex_manual', url: uri, accessToken, timeoutMs: PROBE_TIMEOUT_MS } as const
    const { status, latencyMs } = await probeConnection({
      ...probe,
      expectedIdentity: server.plexMachineIdentifier,
    })
    if (status === 'connected') return { uri, latencyMs }
    if (status === 'degraded') degraded.push(uri)
    throw new Error(status)
  })
  const fastest = await Promise.any(probes).catch(() => null)
  if (fastest) logger.info(`[Plex] Connection resolved (fastest): ${fastest.uri} (${fastest.latencyMs}ms)`)
  else if (degraded[0]) logger.info(`[Plex] No fast connection; using reachable degraded ${degraded[0]}`)
  else logger.warn('[Plex] All connections unreachable', { tested: connections.length })
  return fastest?.uri ?? degraded[0] ?? null
}

/** Returns the row with the address that answers now, or null when none does. A pinned address is tried first. */
export async function resolveAndPersist(server: Server, token: string): Promise<Server | null> {
  const isLoginAddress = await loginAddressTest(server.uuid)
  const connections = parsePlexConnections(server.plexConnections).filter(({ uri }) => isLoginAddress(uri))
  if (!connections.length) return server
  const pinned = connections.filter(({ uri }) => uri === server.pinnedConnectionUri)
  let baseUrl = pinned.length ? await resolveConnection(pinned, server, token) : null
  if (pinned.length && !baseUrl)
    logger.warn('[Plex] Pinned connection unreachable, racing all candidates', {
      serverUuid: server.uuid,
      pinnedUri: server.pinnedConnectionUri,
    })
  baseUrl ??= await resolveConnection(connections, server, token)
  if (!baseUrl) return null
  if (baseUrl === server.baseUrl) return server
  await updateServer(server.uuid, { baseUrl })
  logger.warn(`[Plex Sync] re-resolved connection to ${baseUrl}`)
  return { ...server, baseUrl }
}

/** Requests the list from all addresses at once. Returns null when none sends it. */
export async function fetchLibrarySectionsRacing(
  connections: readonly PlexConnection[],
  token: string,
): Promise<{ winningUri: string; sections: PlexDirectory[] } | null> {
  const race = new AbortController()
  const requests = connections.map(async ({ uri }) => {
    const options = { signal: race.signal, timeoutMs: SECTIONS_TIMEOUT_MS }
    const response = await plexFetch(`${uri}/library/sections`, token, options)
    if (!response.ok) throw new Error(`HTTP ${response.status}`)
    const answer: { MediaContainer?: PlexContainer } = await response.json()
    const sections = answer.MediaContainer?.Directory
    if (!Array.isArray(sections)) throw new Error('Response had no MediaContainer.Directory')
    return { winningUri: uri, sections }
  })
  const winner = await Promise.any(requests).catch(() => null)
  race.abort()
  if (winner)
    logger.info(`[Plex] Library sections via ${winner.winningUri} (${winner.sections.length} sections)`)
  else logger.warn('[Plex] No connection returned library sections', { tried: connections.length })
  return winner
}
