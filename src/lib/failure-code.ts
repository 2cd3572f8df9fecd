import { recordOf } from './loose-json.ts'

/**
 * What went wrong with a request, for code that decides what to do next. Messages are only for the user.
 * - "unreachable": no answer, or a server that can't answer now. The same request may succeed later.
 * - "signInNeeded": the login isn't accepted any more.
 * - "gone": what the request is about doesn't exist there.
 * - "noRoom": no space left, here or on the server.
 * - "refused": the server answered, and won't accept this request.
 * - "broken": this app made a mistake, such as with an answer of an unexpected form.
 */
const CODES = ['unreachable', 'signInNeeded', 'gone', 'noRoom', 'refused', 'broken'] as const
export type FailureCode = (typeof CODES)[number]

/** Thrown when the server lacks what was asked for, however it says so. */
export class GoneError extends Error {
  readonly failureCode: FailureCode = 'gone'
}

/** The text of the error when the user cancelled the request. No alert is shown for it. */
export const CANCELLED = 'Cancelled'

const BY_STATUS: Record<number, FailureCode> = {
  401: 'signInNeeded',
  404: 'gone',
  408: 'unreachable',
  410: 'gone',
  425: 'unreachable',
  429: 'unreachable',
  507: 'noRoom',
}

/** A request that gets no answer fails with a `TypeError`, too, but that has a cause. */
const isMistake = (error: unknown) =>
  (error instanceof TypeError && !error.cause) ||
  error instanceof ReferenceError ||
  error instanceof RangeError

/**
 * Returns the `failureCode` that a client gave its error or the error's cause, else one for the HTTP status. Errors of
 * endpoints have a status too, which is no number without an answer.
 */
export function failureCodeOf(error: unknown): FailureCode {
  const { failureCode, cause, statusCode, status = statusCode } = recordOf(error)
  const given = CODES.find((code) => code === failureCode)
  if (given) return given
  if (isMistake(error)) return 'broken'
  if (typeof status !== 'number' || status === 0) return cause ? failureCodeOf(cause) : 'unreachable'
  return BY_STATUS[status] ?? (status >= 500 ? 'unreachable' : 'refused')
}

/** Whether other requests to the same server would fail as well. An error 500 concerns only what was asked. */
export const stopsOtherRequests = (error: unknown): boolean =>
  recordOf(error).status !== 500 && ['unreachable', 'signInNeeded'].includes(failureCodeOf(error))
