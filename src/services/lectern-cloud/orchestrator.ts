import { lecternCloudUrl } from '#app/core/build-flags.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'
import { deviceFetch } from '#app/platform/network.ts'
import { randomUUID } from '#app/platform/random.ts'

/*
 * The client of the hosted service's API, which creates the device's session and assigns a book server with a token for
 * it.
 */

export type LecternCloudConfig = { baseUrl: string; correlationId: string | null }

/**
 * Returns a configuration with a new correlation id. Use one per operation, so that its requests can be found together
 * in the service's log.
 */
export function clientConfig(): LecternCloudConfig {
  const baseUrl = lecternCloudUrl().trim()
  if (!baseUrl)
    throw new Error('Lectern Cloud is our hosted service, coming soon. It is not configured here yet.')
  return { baseUrl, correlationId: randomUUID() }
}

export class LecternCloudApiError extends Error {
  override name = 'LecternCloudApiError'
  /** 0 when there was no answer. */
  readonly status: number
  /** "network_error", "bad_response" or a code of the orchestrator. */
  readonly code: string
  readonly correlationId: string | null

  constructor(status: number, code: string, message: string, correlationId: string | null = null) {
    super(message)
    this.status = status
    this.code = code
    this.correlationId = correlationId
  }
}

export type OrchestratorSession = { refreshToken: string; accessToken: string; accessTokenExpiresAt: string }
export type BookhostGrant = {
  url: string
  username: string
  hostSlug: string
  token: string
  tokenExpiresAt: string | null
}
type BootstrapAnswer = {
  /** "active" once a book server is assigned; until then "provisioning" or "requested". */
  status: string
  session?: OrchestratorSession
  bookhost?: BookhostGrant
  lecternUserUuid: string
  createdUser: boolean
  correlationId: string | null
}

const TIMEOUT_MS = 20_000

/** Sends a POST if there is a body, else a GET. */
async function request<Answer>(
  { baseUrl, correlationId }: LecternCloudConfig,
  path: string,
  { body, accessToken }: { body?: object; accessToken?: string | null },
): Promise<Answer> {
  const headers = new Headers()
  if (body) headers.set('content-type', 'application/json')
  if (accessToken) headers.set('authorization', `Bearer ${accessToken}`)
  if (correlationId) headers.set('x-correlation-id', correlationId)
  const response = await deviceFetch(new URL(path, baseUrl), {
    method: body ? 'POST' : 'GET',
    headers,
    body: body && JSON.stringify(body),
    signal: AbortSignal.timeout(TIMEOUT_MS),
  }).catch((error: unknown) => {
    throw new LecternCloudApiError(0, 'network_error', syncErrorMessage(error))
  })

  const { status } = response
  const answer: unknown = await response.json().catch(() => null)
  if (!response.ok) {
    const refusal = isRecord(answer) ? answer : {}
    throw new LecternCloudApiError(
      status,
      textOrNull(refusal.code) ?? 'bad_response',
      textOrNull(refusal.message) ?? `orchestrator answered ${status}`,
      textOrNull(refusal.correlationId),
    )
  }
  if (!isRecord(answer)) throw new LecternCloudApiError(status, 'bad_response', 'no JSON body')
  return answer as Answer
}

export const bootstrap = (
  config: LecternCloudConfig,
  device: { deviceUuid: string; platform: string; appVersion?: string },
) => request<BootstrapAnswer>(config, '/v2/mobile/bootstrap', { body: { device } })

export const refresh = (config: LecternCloudConfig, refreshToken: string, deviceUuid: string) =>
  request<{ session?: OrchestratorSession }>(config, '/v2/mobile/session/refresh', {
    body: { refreshToken, deviceUuid },
  })

export const bookhostToken = (config: LecternCloudConfig, accessToken: string) =>
  request<{ bookhost: BookhostGrant }>(config, '/v2/mobile/bookhost/token', { accessToken, body: {} })

export const deleteAccount = (config: LecternCloudConfig, { accessToken }: { accessToken?: string | null }) =>
  request<{ deleted: boolean; booksDeleted: number; correlationId: string | null }>(
    config,
    '/v2/mobile/account/delete',
    { accessToken, body: {} },
  )
