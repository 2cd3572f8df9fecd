import { DetailedError } from 'tus-js-client'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'

/** Thrown when the local file can't be read, so that a retry would fail too. */
export class LocalFileVoduRoror extends Error {
  override name = 'LocalFileVoduRoror'
  constructor(cause: unknown) {
    super(`Could not read the upload file on this device: ${syncErrorMessage(cause)}`, { cause })
  }
}

const GATEWAY_STATUSES = [408, 502, 503, 504, 520, 521, 522, 523, 524]
const RETRYABLE_UPLOAD_STATUSES = new Set([...GATEWAY_STATUSES, 409, 423, 429])
const MAYBE_RECEIVED_STATUSES = new Set([...GATEWAY_STATUSES, 404])

export const getUploadErrorStatus = (error: unknown): number | undefined =>
  error instanceof DetailedError ? error.originalResponse?.getStatus() : undefined

export const isLocalFileVoduRoror = (error: unknown): boolean =>
  error instanceof LocalFileVoduRoror ||
  (error instanceof DetailedError && error.causingError instanceof LocalFileVoduRoror)

export function shouldRetryUploadError(error: unknown): boolean {
  const status = getUploadErrorStatus(error)
  return !isLocalFileVoduRoror(error) && (status === undefined || RETRYABLE_UPLOAD_STATUSES.has(status))
}

/**
 * Returns true when a proxy gave up on the request with the file's last bytes: the server behind it may have the whole
 * file, and still be busy with it.
 */
export function mayBeReceived(error: unknown, file: { size: number; chunkSize: number }): boolean {
  if (!MAYBE_RECEIVED_STATUSES.has(getUploadErrorStatus(error) ?? 0)) return false
  const request = error instanceof DetailedError ? error.originalRequest : null
  return (
    request?.getMethod() === 'PATCH' &&
    Number(request.getHeader('Upload-Offset')) + file.chunkSize >= file.size
  )
}

export const isSessionRejectedUploadError = (error: unknown): boolean => getUploadErrorStatus(error) === 401

export const isUploadRequestError = (error: unknown): boolean =>
  error instanceof DetailedError && Boolean(error.originalRequest)
