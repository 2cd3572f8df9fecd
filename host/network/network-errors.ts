import { CONNECTION_DROPPED } from '#app/lib/async/transient-retry.ts'
import { OtherServerError } from './outgoing.ts'

/** The messages of network errors, by their codes. The first match counts. */
const messages = [
  [/^(EPROTO|ERR_SSL)/, 'A TLS error caused the secure connection to fail'],
  [CONNECTION_DROPPED, 'The network connection was lost'],
  [/CERT|^UNABLE_TO|^HOSTNAME_/, "Network request failed: the server's certificate is not trusted"],
  [/TIMEDOUT$|^UND_ERR_\w+_TIMEOUT$/, 'The request timed out'],
  [/^(ENOTFOUND|EAI_)/, 'Unable to resolve host'],
  [/^(ENETUNREACH|ENETDOWN)$/, 'The Internet connection appears to be offline'],
  [/^HOME_NETWORK$/, 'This address leads to a device in your home network that is none of your servers'],
  [/^(ECONNREFUSED|EHOSTUNREACH|EHOSTDOWN)$/, 'Could not connect to the server'],
] as const

/**
 * Replaces a network error by one with such a text, which names no address and no header. Errors of the disk and of an
 * abort stay as they are.
 */
export function readableNetworkError(error: unknown): Error {
  const { code = '', name } = error as NodeJS.ErrnoException
  const known = messages.find(([codes]) => codes.test(code))?.[1]
  if (known) return Object.assign(new Error(known), { code })
  if (error instanceof OtherServerError || name === 'AbortError' || /^E[A-Z]+$/.test(code))
    return error as Error
  return Object.assign(new Error('Network request failed' + (code && `: ${code}`)), { code })
}
