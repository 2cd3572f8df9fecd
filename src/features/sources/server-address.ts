import { normalizeSourceUrl } from '#app/database/servers/sources.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { httpStatusOf } from '#app/lib/errors/failure-code.ts'
import { deviceFetch } from '#app/platform/network.ts'
import { getConnectionKind } from './health/health-rules.ts'

const PROBE_TIMEOUT_MS = 4000

/** Returns whether anything answers at the address. */
const answers = (url: string) =>
  deviceFetch(url, { method: 'HEAD', signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) }).then(
    () => true,
    () => false,
  )

/**
 * Adds "https://" or "http://" to an address that was typed without it. Servers at home often have no certificate, so
 * http is tried when https doesn't answer.
 */
export async function completeAddress(typed: string): Promise<string> {
  const address = normalizeSourceUrl(typed)
  const hasScheme = /^https?:/i.test(typed.trim())
  if (hasScheme || getConnectionKind(address) !== 'local' || (await answers(address))) return address
  const plain = address.replace('https:', 'http:')
  return (await answers(plain)) ? plain : address
}

/**
 * Returns the address with the other scheme if the user typed none and nothing answers yet: a server that is still
 * starting may have either.
 */
export async function otherPossibleAddress(typed: string, address: string): Promise<string | undefined> {
  const isGuess = !/^https?:/i.test(typed.trim()) && getConnectionKind(address) === 'local'
  if (!isGuess || (await answers(address))) return undefined
  return address.startsWith('https:')
    ? address.replace('https:', 'http:')
    : address.replace('http:', 'https:')
}

/** Thrown when something answers at the address, but not this kind of server. */
export class OtherServerError extends Error {
  override name = 'OtherServerError'
  constructor(cause: unknown) {
    super(syncErrorMessage(cause), { cause })
  }
}

/** Returns what the user can do about a failed sign-in, if the error's own message is too technical. */
export function signInAdvice(error: unknown, source: string): string {
  if (error instanceof OtherServerError)
    return `No ${source} server answers at this address. Check it, and add its path if it has one.`
  const message = syncErrorMessage(error)
  const status = httpStatusOf(error)
  if (status === 429) return `Too many sign-in attempts. Try again in a few minutes. (${message})`
  return status && [502, 503, 504].includes(status)
    ? `${source} isn't available at the moment. Try again in a few minutes. (${message})`
    : message
}
