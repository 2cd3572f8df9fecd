/*
 * Turns failed BookOrbit answers into errors with a message for the user. The client passes the
 * status, the parsed body and its address to errorOfAnswer, which picks a message and keeps the
 * server's codes for callers that need to tell failures apart. Callers test for a status with
 * hasStatus. A changed book has its own error class, which hasStatus doesn't match.
 */
import { GoneError } from '#app/lib/errors/failure-code.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'

export const SIGN_IN_AGAIN = 'Sign in to BookOrbit again.'

/** An error whose message can be shown to the user. Status 401 also means that the session is missing or expired. */
export class BookOrbitError extends Error {
  override name = 'BookOrbitError'
  readonly status: number
  /**
   * Empty when the server sent none, while the two fields below are null then.
   */
  readonly code: string
  readonly errorCode: string | null
  readonly errorMeta: object | null

  constructor(
    status: number,
    code: string,
    message: string,
    errorCode: string | null = null,
    errorMeta: object | null = null,
  ) {
    super(message)
    this.status = status
    this.code = code
    this.errorCode = errorCode
    this.errorMeta = errorMeta
  }
}

/** Thrown when the server has merged, moved or deleted the book. Only a library sync can find out which. */
export class BookOrbitBookMovedError extends GoneError {
  override name = 'BookOrbitBookMovedError'
  /** For the log. */
  readonly detail: string

  constructor(detail: string) {
    super('This book changed on BookOrbit. Your library is refreshing; try again once it finishes.')
    this.detail = detail
  }
}

/**
 * Errors of other classes never match, so a network failure isn't mistaken for an answer with a
 * status.
 */
export const hasStatus = (error: unknown, ...statuses: number[]): error is BookOrbitError =>
  error instanceof BookOrbitError && statuses.includes(error.status)

const STATUS_MESSAGES: Partial<Record<number, string>> = {
  401: SIGN_IN_AGAIN,
  403: 'Your BookOrbit account cannot perform this action.',
  409: 'BookOrbit has newer changes. Refresh before trying again.',
  429: 'BookOrbit is receiving too many requests. Try again shortly.',
}

function failureMessage(status: number, reasons: unknown, baseUrl: string): string {
  // Such an answer usually comes from a proxy, so its body is ignored and the message names the
  // host and port that answered.
  if ([502, 503, 504].includes(status))
    return `${URL.parse(baseUrl)?.host ?? 'The server'} answered, but couldn't reach BookOrbit behind it (${status}). Check that BookOrbit is running and the proxy points at its port.`
  // The reason may be one text or a list: 'a' gives 'a', and ['too long', 'x'] gives 'too long'.
  // It is cut to 160 characters, and for a status other than 400 it isn't used.
  const reason = status === 400 && textOrNull([reasons].flat()[0])?.slice(0, 160)
  if (reason) return `BookOrbit refused the request (400): ${reason}`
  // A status without an entry, such as 500, gives 'BookOrbit request failed (500).'
  return STATUS_MESSAGES[status] ?? `BookOrbit request failed (${status}).`
}

export function errorOfAnswer(status: number, body: unknown, baseUrl: string): BookOrbitError {
  // A body that isn't an object, such as null after unreadable JSON, leaves all four undefined,
  // and the defaults below apply.
  const { code, message, errorCode, errorMeta } = isRecord(body) ? body : {}
  return new BookOrbitError(
    status,
    textOrNull(code) ?? '',
    failureMessage(status, message, baseUrl),
    textOrNull(errorCode),
    typeof errorMeta === 'object' ? errorMeta : null,
  )
}
