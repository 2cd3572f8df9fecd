import { sortBy } from 'es-toolkit/array'
import type { ServerConnection } from '#app/database/servers/connections.ts'
import type { ServerLibrary } from '#app/database/servers/libraries.ts'
import { toConnectionKindLabel } from '#app/database/servers/sources.ts'

/** "no_access" means that the user's account no longer has the server, so that a new sign-in wouldn't help. */
const HEALTH_STATUSES = ['connected', 'degraded', 'unreachable', 'auth_failed', 'no_access'] as const
export type HealthStatus = (typeof HEALTH_STATUSES)[number]
export const parseHealthStatus = (text: string | null | undefined): HealthStatus | null =>
  HEALTH_STATUSES.find((status) => status === text) ?? null

/** Only the list of a Plex account contains "relay". */
export type ConnectionKind = 'local' | 'remote' | 'relay'

const PRIVATE_IPV4 = /^(?:10|127|192\.168|169\.254|172\.(?:1[6-9]|2\d|3[01]))\./
/** The host name that Plex assigns to an IP address, so that it can have a certificate. */
const PLEX_DIRECT_HOST = /^(\d+-\d+-\d+-\d+)\.[\da-f]+\.plex\.direct$/

export function getConnectionKind(url: string): ConnectionKind {
  const host = URL.parse(url)?.hostname.toLowerCase() ?? ''
  if (host === 'localhost' || host === 'localhost.localdomain' || host.endsWith('.local')) return 'local'
  const address = PLEX_DIRECT_HOST.exec(host)?.[1]?.replaceAll('-', '.') ?? host
  return /^\d+(\.\d+){3}$/.test(address) && PRIVATE_IPV4.test(address) ? 'local' : 'remote'
}

export const isConnectionInsecure = (url: string): boolean => URL.parse(url)?.protocol === 'http:'

const DEGRADED_FROM_MS: Record<ConnectionKind, number> = { local: 600, remote: 1500, relay: 3000 }

type Answer = {
  ok: boolean
  latencyMs: number
  authRequired: boolean
  credentialSent: boolean
  kind?: ConnectionKind
}
export function classifyStatus({
  ok,
  latencyMs,
  authRequired,
  credentialSent,
  kind = 'remote',
}: Answer): HealthStatus {
  if (!ok && !authRequired) return 'unreachable'
  if (authRequired && credentialSent) return 'auth_failed'
  return latencyMs >= DEGRADED_FROM_MS[kind] ? 'degraded' : 'connected'
}

export type HysteresisState = {
  lastStatus: HealthStatus | null
  consecutiveFailures: number
  consecutiveSuccesses: number
}
const FALL_THRESHOLD = 3
const RISE_THRESHOLD = 2

/** Changes the stored status only after several equal answers. A refused sign-in shows at once. */
export function applyHysteresis({
  previous,
  observed,
  immediate = false,
}: {
  previous: HysteresisState
  observed: HealthStatus
  immediate?: boolean
}): HysteresisState {
  if (observed === 'auth_failed') {
    // Only the account tells the two apart
    const lastStatus = previous.lastStatus === 'no_access' ? previous.lastStatus : observed
    return { lastStatus, consecutiveFailures: 0, consecutiveSuccesses: 0 }
  }
  if (observed === 'unreachable') {
    const consecutiveFailures = previous.consecutiveFailures + 1
    const falls = immediate || consecutiveFailures >= FALL_THRESHOLD
    return {
      lastStatus: falls ? observed : (previous.lastStatus ?? observed),
      consecutiveFailures,
      consecutiveSuccesses: 0,
    }
  }
  const consecutiveSuccesses = previous.consecutiveSuccesses + 1
  const rises = immediate || previous.lastStatus !== 'unreachable' || consecutiveSuccesses >= RISE_THRESHOLD
  return { lastStatus: rises ? observed : 'unreachable', consecutiveFailures: 0, consecutiveSuccesses }
}

const STATUS_RANK: Record<HealthStatus | 'unchecked', number> = {
  connected: 3,
  degraded: 2,
  auth_failed: 1.5,
  no_access: 1.5,
  unreachable: 1,
  unchecked: 0,
}

const isEnabled = (row: { enabled: string }) => row.enabled === 'true'

/** Chooses by status, then HTTPS before HTTP, then latency, then the user's order. */
export const selectBestConnection = (
  connections: readonly ServerConnection[],
): ServerConnection | undefined =>
  sortBy(connections.filter(isEnabled), [
    ({ lastStatus }) => -STATUS_RANK[parseHealthStatus(lastStatus) ?? 'unchecked'],
    ({ url }) => isConnectionInsecure(url),
    // After a failed probe, the latency is the time to the failure: a refused connection must not look fastest
    ({ consecutiveFailures, lastLatencyMs }) => (consecutiveFailures ? null : lastLatencyMs) ?? Infinity,
    'priority',
  ])[0]

/** "pending" means that no address is switched on, or that the best one was never checked. */
export type ServerStatus = HealthStatus | 'pending'
export const isServerDown = (status: ServerStatus | null | undefined): boolean =>
  status === 'unreachable' || status === 'auth_failed' || status === 'no_access'

export type ServerHealthSummary = {
  serverUuid: string
  status: ServerStatus
  /** "Unreachable", "Local" or "Remote". */
  badge: string
  libraryCount: number
}

export function summarizeServerHealth(
  serverUuid: string,
  connections: readonly ServerConnection[],
  libraries: readonly ServerLibrary[],
): ServerHealthSummary {
  const best = selectBestConnection(connections)
  const status = parseHealthStatus(best?.lastStatus) ?? 'pending'
  return {
    serverUuid,
    status,
    badge:
      !best || status === 'unreachable' ? 'Unreachable' : toConnectionKindLabel(getConnectionKind(best.url)),
    libraryCount: libraries.filter(isEnabled).length,
  }
}
