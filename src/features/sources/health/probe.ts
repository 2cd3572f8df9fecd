import { type Credentials, fetchWithAuth } from '#app/core/http-authentication.ts'
import type { ServerProvider } from '#app/database/schema.ts'
import { bookOrbitUrl } from '#app/lib/addresses/bookorbit-url.ts'
import { withoutTrailingSlashes } from '#app/lib/addresses/trailing-slashes.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import {
  classifyStatus,
  type ConnectionKind,
  getConnectionKind,
  type HealthStatus,
  isConnectionInsecure,
} from './health-rules.ts'

export type ProbeRequest = {
  provider: ServerProvider
  url: string
  /** Requested in place of the provider's own liveness paths. */
  healthCheckUrl?: string | null
  accessToken?: string | null
  basicAuth?: Credentials | null
  kind?: ConnectionKind
  /** The Plex machine identifier that the address must answer with. */
  expectedIdentity?: string | null
  verifyCredential?: boolean
  /** The timeout of each request. */
  timeoutMs?: number
}

export type ConnectionProbeResult = {
  status: HealthStatus
  latencyMs: number | null
  httpStatus: number | null
  error: string | null
  authRequired: boolean
  /** When the probe began, as ISO 8601 text. */
  timestamp: string
  kind: ConnectionKind
  insecure: boolean
  checkedUrl: string
  /** Null unless an identity was read and compared. */
  identityVerified: boolean | null
}

type ProbeAttempt = { url: string; auth?: boolean; method?: 'GET' | 'HEAD' }
type ProbePlan = {
  /** Requests to find out whether the server is up. Tried in order until one succeeds. */
  liveness: ProbeAttempt[]
  credential?: ProbeAttempt
  /** Set for a server that answers nothing without a sign-in. */
  needsSignIn?: boolean
}

function planProbe({ provider, url }: ProbeRequest): ProbePlan {
  const base = new URL(url)
  const open = (path: string) => ({ url: new URL(path, base).href })
  const signed = (path: string) => ({ ...open(path), auth: true })
  switch (provider) {
    case 'storyteller_manual':
    case 'lectern_cloud':
      return {
        liveness: [open('/api/health'), open('/')],
        credential: signed('/api/v2/validate'),
        needsSignIn: true,
      }
    case 'audiobookshelf_manual': {
      // The server may be served under a path, and another service at the root. The origin comes first because a path
      // such as "//elsewhere" would otherwise name another server, which would get the token.
      const root = base.origin + withoutTrailingSlashes(base.pathname)
      return {
        liveness: [open(`${root}/healthcheck`), open(`${root}/ping`)],
        credential: signed(`${root}/api/libraries`),
        needsSignIn: true,
      }
    }
    case 'bookorbit_manual':
      return {
        liveness: [open(bookOrbitUrl(url, '/app-info'))],
        credential: signed(bookOrbitUrl(url, '/auth/me')),
        needsSignIn: true,
      }
    case 'plex_manual':
      return { liveness: [open('/identity')], credential: signed('/library/sections') }
    case 'opds_manual': {
      const head = { url, auth: true, method: 'HEAD' } as const
      return { liveness: [head, { url, auth: true }], credential: head }
    }
    case 'patreon_manual':
      return { liveness: [{ url }] }
  }
}

async function runAttempt({ url, auth, method }: ProbeAttempt, request: ProbeRequest, readBody = false) {
  const { provider, timeoutMs = 5000 } = request
  const basicAuth = auth ? request.basicAuth : null
  const token = auth && !basicAuth ? request.accessToken : null
  const credentialSent = Boolean(basicAuth || token)
  const headers = new Headers()
  if (token && provider === 'plex_manual') headers.set('X-Plex-Token', token)
  else if (token) headers.set('Authorization', `Bearer ${token}`)

  const started = Date.now()
  try {
    const response = await fetchWithAuth(
      url,
      { method, headers, signal: AbortSignal.timeout(timeoutMs) },
      basicAuth,
    )
    const latencyMs = Date.now() - started
    const authRequired = response.status === 401 || response.status === 403
    const body = readBody && response.ok ? await response.text().catch(() => null) : null
    if (!response.bodyUsed) response.body?.cancel().catch(() => {})
    const isFine = response.ok || (authRequired && !credentialSent)
    const error = isFine ? null : response.statusText || `HTTP ${response.status}`
    return {
      ok: response.ok || authRequired,
      authRequired,
      credentialSent,
      latencyMs,
      httpStatus: response.status,
      error,
      body,
      isWebPage: response.ok && !!response.headers.get('content-type')?.startsWith('text/html'),
    }
  } catch (error) {
    return {
      ok: false,
      authRequired: false,
      credentialSent,
      latencyMs: Date.now() - started,
      httpStatus: null,
      error: syncErrorMessage(error),
      body: null,
      isWebPage: false,
    }
  }
}

const extractPlexMachineIdentifier = (body: string | null) => body?.match(/machineIdentifier="([^"]+)"/)?.[1]

/**
 * Finds out whether the server answers at this address, how fast, and whether the saved sign-in still works. Rejects
 * only for a malformed address: every network error is a result.
 */
export async function probeConnection(request: ProbeRequest): Promise<ConnectionProbeResult> {
  const { provider, url, healthCheckUrl, expectedIdentity, verifyCredential = true } = request
  const plan = planProbe(request)
  const kind = request.kind ?? getConnectionKind(url)
  let result: ConnectionProbeResult = {
    status: 'unreachable',
    latencyMs: null,
    httpStatus: null,
    error: null,
    authRequired: false,
    timestamp: new Date().toISOString(),
    kind,
    insecure: isConnectionInsecure(url),
    checkedUrl: url,
    identityVerified: null,
  }

  for (const attempt of healthCheckUrl ? [{ url: healthCheckUrl }] : plan.liveness) {
    const outcome = await runAttempt(
      attempt,
      request,
      provider === 'plex_manual' && Boolean(expectedIdentity),
    )
    const { latencyMs, httpStatus, error, authRequired } = outcome
    const status = classifyStatus({ ...outcome, kind })
    const identity = extractPlexMachineIdentifier(outcome.body)
    const identityVerified = identity ? identity === expectedIdentity : null
    result = {
      ...result,
      status,
      latencyMs,
      httpStatus,
      error,
      authRequired,
      identityVerified,
      checkedUrl: attempt.url,
    }
    if (identityVerified === false)
      return { ...result, status: 'unreachable', error: 'Answered by a different server (identity mismatch)' }
    if (outcome.ok) break
  }
  if (result.status !== 'connected') return result

  const refused = { ...result, status: 'auth_failed', authRequired: true } as const
  if (!request.accessToken && !request.basicAuth) {
    const catalogWantsSignIn = provider === 'opds_manual' && result.authRequired && result.checkedUrl === url
    const signedOut = (verifyCredential && plan.needsSignIn) || catalogWantsSignIn
    return signedOut ? { ...refused, error: 'Not signed in on this device' } : result
  }
  if (!verifyCredential || !plan.credential) return result
  const { authRequired, httpStatus, error, isWebPage } = await runAttempt(plan.credential, request)
  const answer = { httpStatus, error, checkedUrl: plan.credential.url }
  // Such as the sign-in page of a proxy or a hotel's network. Another address may lead to the server
  if (isWebPage && plan.needsSignIn)
    return { ...result, ...answer, status: 'unreachable', error: 'Answered by a web page, not by the server' }
  return authRequired ? { ...refused, ...answer } : result
}
