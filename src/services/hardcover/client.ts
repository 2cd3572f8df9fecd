import { minBy } from 'es-toolkit/array'
import { delay } from 'es-toolkit/promise'
import { hardcoverApiOrigin } from '#app/core/build-flags.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { type FailureCode, failureCodeOf } from '#app/lib/errors/failure-code.ts'
import { parseAnswer } from '#app/lib/json/answer-json.ts'
import { finiteOrNull } from '#app/lib/json/finite-or-null.ts'
import { deviceFetch } from '#app/platform/network.ts'
import { SignInRequiredError } from './tokens.ts'

export const HARDCOVER_SIGN_IN_TEXT = 'Sign in to Hardcover again.'
const HARDCOVER_BUSY_TEXT = 'Hardcover is busy right now, try again in a minute.'
const HARDCOVER_TIMEOUT_TEXT = 'Hardcover took too long to answer. Try again.'
export const HARDCOVER_OFFLINE_TEXT = 'Could not reach Hardcover. Check the connection and try again.'
const HARDCOVER_FAILED_TEXT = 'Hardcover could not answer that.'
export const HARDCOVER_NO_MATCH_TEXT = 'No match on Hardcover.'

const RETRIED_STATUSES = new Set([429, 502, 503, 504])
const LONGEST_RETRY_WAIT_MS = 5000

export type RateLimitInfo = { remaining: number; resetSeconds: number; retryAfterSeconds: number | null }

type ErrorDetails = { rateLimit?: RateLimitInfo | null; graphqlErrors?: string[]; timedOut?: boolean }

export class HardcoverError extends Error {
  override name = 'HardcoverError'
  /** 0 when there was no answer. */
  readonly status: number
  readonly rateLimit: RateLimitInfo | null
  readonly graphqlErrors: string[]
  readonly timedOut: boolean
  constructor(message: string, status: number, details: ErrorDetails = {}) {
    super(message)
    this.status = status
    this.rateLimit = details.rateLimit ?? null
    this.graphqlErrors = details.graphqlErrors ?? []
    this.timedOut = details.timedOut ?? false
  }
  /** Errors of GraphQL come with the status 200, and only their words tell the kind. */
  get failureCode(): FailureCode {
    const said = this.graphqlErrors.join(' ')
    if (/jwt|unauthori[sz]ed/i.test(said)) return 'signInNeeded'
    if (/throttl|rate.?limit|too many/i.test(said)) return 'unreachable'
    return failureCodeOf({ status: this.status })
  }
}

/** Returns the policy that is closest to its limit, from a header such as `"minute";r=5;t=30, "day";r=900;t=8000`. */
export function parseRateLimitHeader(header: string | null, retryAfter: string | null): RateLimitInfo | null {
  const retryAfterSeconds = finiteOrNull(retryAfter)
  if (!header)
    return retryAfterSeconds === null
      ? null
      : { remaining: 0, resetSeconds: retryAfterSeconds, retryAfterSeconds }
  const policies = header.split(',').flatMap((item) => {
    const parameters = item
      .split(';')
      .slice(1)
      .map((parameter) => parameter.trim().split('='))
    const read = (name: string) => finiteOrNull(parameters.find(([key]) => key === name)?.[1])
    const [remaining, resetSeconds] = [read('r'), read('t')]
    return remaining === null || resetSeconds === null ? [] : [{ remaining, resetSeconds, retryAfterSeconds }]
  })
  return minBy(policies, ({ remaining }) => remaining) ?? null
}

/** Returns null when the server demands a longer wait than is useful. */
function retryDelayMs(retriesMade: number, rateLimit: RateLimitInfo | null): number | null {
  const askedSeconds = rateLimit?.retryAfterSeconds ?? null
  if (askedSeconds === null) return retriesMade === 0 ? 500 : 1500
  const askedMs = Math.max(0, askedSeconds * 1000)
  return askedMs > LONGEST_RETRY_WAIT_MS ? null : askedMs
}

const isMutation = (query: string) => /^\s*mutation\b/.test(query)

/**
 * Sends one request. The time limit includes the body, so that an interrupted answer can't block the queue for ever.
 */
async function sendOnce(token: string, body: string, timeoutMs: number) {
  const controller = new AbortController()
  const timer = setTimeout(() => controller.abort(), timeoutMs)
  try {
    const response = await deviceFetch(`${hardcoverApiOrigin()}/v1/graphql`, {
      method: 'POST',
      headers: {
        authorization: `Bearer ${token}`,
        'content-type': 'application/json',
        accept: 'application/json',
      },
      body,
      signal: controller.signal,
    })
    const { ok, status, headers } = response
    const rateLimit = parseRateLimitHeader(headers.get('ratelimit'), headers.get('retry-after'))
    return { ok, status, rateLimit, text: await response.text() }
  } catch (error) {
    throw controller.signal.aborted
      ? new HardcoverError('Hardcover did not answer in time', 0, { timedOut: true })
      : new HardcoverError(`Hardcover: ${syncErrorMessage(error)}`, 0)
  } finally {
    clearTimeout(timer)
  }
}

/** Sends one GraphQL document. Queries are retried when the service is overloaded; mutations are never sent twice. */
export async function hardcoverQuery<Data>(
  token: string,
  query: string,
  variables: Record<string, unknown> = {},
  { retries = 2, timeoutMs = 15_000 } = {},
): Promise<{ data: Data | null; rateLimit: RateLimitInfo | null }> {
  const allowedRetries = isMutation(query) ? 0 : retries
  for (let retriesMade = 0; ; retriesMade++) {
    const { ok, status, rateLimit, text } = await sendOnce(
      token,
      JSON.stringify({ query, variables }),
      timeoutMs,
    )
    if (ok) {
      const { data, errors }: { data?: Data | null; errors?: { message?: string }[] } = parseAnswer(text)
      const graphqlErrors = errors?.map(({ message }) => message ?? 'error') ?? []
      if (graphqlErrors.length)
        throw new HardcoverError(`Hardcover: ${graphqlErrors.join('; ')}`, status, {
          rateLimit,
          graphqlErrors,
        })
      if (data === undefined) throw new HardcoverError('Hardcover: empty response', 200, { rateLimit })
      return { data, rateLimit }
    }
    const mayRetry = retriesMade < allowedRetries && RETRIED_STATUSES.has(status)
    const wait = mayRetry ? retryDelayMs(retriesMade, rateLimit) : null
    if (wait === null) throw new HardcoverError(`Hardcover ${status}`, status, { rateLimit })
    await delay(wait)
  }
}

export const isTokenRejected = (error: unknown): boolean =>
  error instanceof HardcoverError && error.failureCode === 'signInNeeded'

/** Returns the message of a failure for the user. */
export function hardcoverErrorText(error: unknown): string {
  if (error instanceof SignInRequiredError || isTokenRejected(error)) return HARDCOVER_SIGN_IN_TEXT
  if (!(error instanceof HardcoverError))
    return (error instanceof Error && error.message) || HARDCOVER_FAILED_TEXT
  if (error.timedOut) return HARDCOVER_TIMEOUT_TEXT
  if (error.status === 0) return HARDCOVER_OFFLINE_TEXT
  return error.failureCode === 'unreachable' ? HARDCOVER_BUSY_TEXT : HARDCOVER_FAILED_TEXT
}
