import { logger } from '#app/core/logging/logger.ts'
import { retryTransientNetworkError } from '#app/lib/async/transient-retry.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { httpError } from '#app/lib/errors/failure-code.ts'
import { parseAnswer } from '#app/lib/json/answer-json.ts'
import { noteServerClock } from '#app/lib/time/server-clocks.ts'
import { type DeviceRequest, deviceFetch } from '#app/platform/network.ts'
import { getPlexHeaders, initPlexClientId, PLEX_REQUEST_TIMEOUT } from './protocol.ts'

/** Thrown when Plex refuses the token or the PIN. */
export class PlexAuthenticationError extends Error {
  override name = 'PlexAuthenticationError'
  readonly status = 401
}

/** Thrown when the server refuses the token because the account no longer has access to it. */
export class PlexAccessError extends Error {
  override name = 'PlexAccessError'
  readonly status = 403
}

export type PlexRequest = Pick<DeviceRequest, 'method' | 'body'> & {
  headers?: Record<string, string>
  signal?: AbortSignal
  /** Includes the body, so that an interrupted answer can't block a sync. */
  timeoutMs?: number
}

export const statusLine = ({ status, statusText }: Response): string => `${status} ${statusText}`

/** Returns a `catch` handler that adds the operation's name to the error. */
export const failAs =
  (prefix: string) =>
  (cause: unknown): never => {
    throw new Error(`${prefix}: ${syncErrorMessage(cause)}`, { cause })
  }

export async function plexFetch(
  url: string,
  token: string | null,
  { headers, signal, timeoutMs = PLEX_REQUEST_TIMEOUT, ...rest }: PlexRequest = {},
): Promise<Response> {
  await initPlexClientId()
  const timeout = AbortSignal.timeout(timeoutMs)
  const response = await deviceFetch(url, {
    ...rest,
    headers: { ...getPlexHeaders(token), ...headers },
    signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
  })
  noteServerClock(url, response)
  return response
}

async function requestOnce<Answer>(url: string, token: string, options: PlexRequest) {
  try {
    const headers = { ...options.headers, 'Content-Type': 'application/json' }
    const response = await plexFetch(url, token, { ...options, headers })
    if (response.status === 401)
      throw new PlexAuthenticationError(`Plex authentication failed: ${response.statusText}`)
    if (!response.ok) throw httpError(`Plex API error: ${statusLine(response)}`, response.status)
    const text = await response.text()
    const answer: Answer | undefined = text ? parseAnswer(text) : undefined
    return answer
  } catch (error) {
    if (error instanceof PlexAuthenticationError) throw error
    return failAs('Plex request failed')(error)
  }
}

/** Returns the parsed answer, or undefined for an empty one. Only a GET is repeated after a lost connection. */
export async function plexRequest<Answer>(
  url: string,
  token: string | null,
  options: PlexRequest = {},
): Promise<Answer | undefined> {
  if (!token) throw new Error('Not authenticated - access token required')
  const send = () => requestOnce<Answer>(url, token, options)
  if ((options.method ?? 'GET') !== 'GET') return send()
  return retryTransientNetworkError(send, {
    onRetry: (error, retry) =>
      logger.info(`[Plex] connection dropped, retry ${retry}: ${syncErrorMessage(error)}`),
  })
}
