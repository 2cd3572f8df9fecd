import { recordOf } from '#app/lib/json/loose-json.ts'
import { isDiskFull } from './error-text.ts'

/**
 * What went wrong with a request, for code that decides what to do next. Messages are only for the user.
 * - "unreachable": no answer, or a server that can't answer now. The same request may succeed later.
 * - "signInNeeded": the login isn't accepted any more.
 * - "gone": what the request is about doesn't exist there.
 * - "noRoom": no space left, here or on the server.
 * - "refused": the server answered, and won't accept this request. Or this app won't send it.
 * - "damaged": the file that arrived can't be read.
 * - "broken": this app made a mistake, such as with an answer of an unexpected form, or may not use its own files.
 */
const CODES = ['unreachable', 'signInNeeded', 'gone', 'noRoom', 'refused', 'damaged', 'broken'] as const
export type FailureCode = (typeof CODES)[number]

/** Thrown by whoever knows what is wrong. Its message is shown to the user as it is. */
export class ExplainedError extends Error {
  readonly failureCode: FailureCode
  constructor(failureCode: FailureCode, message: string, options?: ErrorOptions) {
    super(message, options)
    this.failureCode = failureCode
  }
}

/** An error for a server's answer that isn't a success. */
export const httpError = (message: string, status: number): Error & { status: number } =>
  Object.assign(new Error(message), { status })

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

/** The codes of the device's own errors. Those of the network mean "unreachable". */
const BY_DEVICE_CODE: Record<string, FailureCode> = {
  HOME_NETWORK: 'refused',
  UNSAFE_ARCHIVE: 'damaged',
  EACCES: 'broken',
  EPERM: 'broken',
  EROFS: 'broken',
}

/** A request that gets no answer fails with a `TypeError`, too, but that has a cause. */
const isMistake = (error: unknown) =>
  (error instanceof TypeError && !error.cause) ||
  error instanceof ReferenceError ||
  error instanceof RangeError

/**
 * Returns the HTTP status of a server's answer: the error's own, or that of its cause. Errors of endpoints have a status
 * too, which is no number without an answer.
 */
export function httpStatusOf(error: unknown): number | undefined {
  const { cause, statusCode, status = statusCode } = recordOf(error)
  if (typeof status === 'number' && status > 0) return status
  return cause ? httpStatusOf(cause) : undefined
}

/** Returns the `failureCode` that a client gave its error or the error's cause, else one for the HTTP status. */
export function failureCodeOf(error: unknown): FailureCode {
  const { failureCode, cause, code, statusCode, status = statusCode } = recordOf(error)
  const given = CODES.find((each) => each === failureCode) ?? BY_DEVICE_CODE[String(code)]
  if (given) return given
  if (isMistake(error)) return 'broken'
  if (typeof status === 'number' && status > 0)
    return BY_STATUS[status] ?? (status >= 500 ? 'unreachable' : 'refused')
  if (isDiskFull(error)) return 'noRoom'
  return cause ? failureCodeOf(cause) : 'unreachable'
}

/** Whether other requests to the same server would fail as well. An error 500 concerns only what was asked. */
export const stopsOtherRequests = (error: unknown): boolean =>
  recordOf(error).status !== 500 && ['unreachable', 'signInNeeded'].includes(failureCodeOf(error))
