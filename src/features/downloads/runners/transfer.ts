import { parentOf } from '#app/core/files/file-operations.ts'
import { signDigestAgain } from '#app/core/http-authentication.ts'
import { logger } from '#app/core/logging/logger.ts'
import { targetKey } from '#app/database/storage/download-budget.ts'
import {
  DOWNLOAD_INITIAL_ACTIVITY_TIMEOUT_MS,
  DOWNLOAD_STALL_TIMEOUT_MS,
} from '#app/features/downloads/queue-rules.ts'
import { untilAborted } from '#app/lib/async/until-aborted.ts'
import { ExplainedError, httpError } from '#app/lib/errors/failure-code.ts'
import { resumableDownload } from '#app/platform/downloads.ts'
import { files } from '#app/platform/storage/files.ts'
import { describeTarget, type DownloadJob } from './download-job.ts'

const MB = 2 ** 20
const GB = 2 ** 30
const DOWNLOAD_FREE_SPACE_HEADROOM_BYTES = 256 * MB

export const formatBytesForReason = (bytes: number) =>
  bytes >= GB ? `${(bytes / GB).toFixed(1)} GB` : `${Math.max(1, Math.round(bytes / MB))} MB`

type Space = { freeBytes: number | null; expectedBytes: number }
const missingBytes = ({ freeBytes, expectedBytes }: Space) =>
  Math.max(0, expectedBytes) + DOWNLOAD_FREE_SPACE_HEADROOM_BYTES - (freeBytes ?? Infinity)

/** Returns null when there is enough space, or when the free space is unknown. */
export function insufficientSpaceReason(space: Space): string | null {
  if (missingBytes(space) <= 0) return null
  const { freeBytes, expectedBytes } = space
  const need = expectedBytes > 0 ? `about ${formatBytesForReason(expectedBytes)}` : 'room'
  return `Not enough storage: this download needs ${need} and the device has ${formatBytesForReason(freeBytes!)} free`
}

/** Returns an error when the disk has too little room for so many bytes. The user hears how much is missing. */
export async function findLackOfRoom(expectedBytes: number): Promise<ExplainedError | null> {
  const space = { freeBytes: await files.freeSpace(), expectedBytes }
  const reason = insufficientSpaceReason(space)
  if (!reason) return null
  logger.warn(`[downloadShared] not started: ${reason}`)
  const missing = formatBytesForReason(missingBytes(space))
  return new ExplainedError('noRoom', `Not enough storage, ${missing} more needed`)
}

export const downloadSizeMatches = (expected: number | null | undefined, actual: number | null): boolean =>
  actual !== null && actual > 0 && (!expected || expected < 0 || expected === actual)

/** Returns null when there is no regular file. */
export async function fileSize(path: string): Promise<number | null> {
  const { exists, isFolder, size } = await files.information(path)
  return exists && !isFolder ? size : null
}
export const isSuccess = (status: number): boolean => status >= 200 && status <= 299
/** Throws an error with this message unless the status is that of a success. */
export function requireSuccess(status: number, message: string): void {
  if (!isSuccess(status)) throw httpError(message, status)
}

/** Sent as "Authorization: Bearer". After a 401, `renew` is called once for a new token. */
export type BearerAuth = { token: string | null; renew?: (rejected: string | null) => Promise<string | null> }
export const bearerHeader = (token: string | null | undefined): Record<string, string> =>
  token ? { Authorization: `Bearer ${token}` } : {}

export type Transfer = {
  url: string
  headers?: Record<string, string>
  auth?: BearerAuth
  /** See `DeviceRequest`. */
  namedBy?: string
  destPath: string
  expectedBytes?: number | null
  /** How long the server may take to send its first byte. */
  initialTimeoutMs?: number
  /** 0 to 1, of the whole file. */
  onProgress: (fraction: number) => void
}

/** Sends one request and writes the answer to `partial` from `offset` on. Returns the HTTP status. */
async function request(
  job: DownloadJob,
  transfer: Transfer,
  partial: string,
  offset: number,
): Promise<number> {
  const {
    url,
    headers,
    auth,
    namedBy,
    onProgress,
    initialTimeoutMs = DOWNLOAD_INITIAL_ACTIVITY_TIMEOUT_MS,
  } = transfer
  job.signal.throwIfAborted()
  const download = resumableDownload(url, partial, {
    headers: { ...headers, ...bearerHeader(auth?.token) },
    namedBy,
    resumeFrom: String(offset),
    onProgress({ totalBytesWritten: written, totalBytesExpectedToWrite: expected }) {
      progressSeen ||= written > 0
      armTimeout()
      onProgress(expected > 0 ? (offset + written) / (offset + expected) : 0)
    },
  })
  const cancel = () => void download.cancel().catch(() => {})
  let progressSeen = false
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeoutMs = () => (progressSeen ? DOWNLOAD_STALL_TIMEOUT_MS : initialTimeoutMs)
  function armTimeout() {
    clearTimeout(timer)
    timer = setTimeout(cancel, timeoutMs())
  }

  armTimeout()
  job.signal.addEventListener('abort', cancel)
  const answer = await download.finished.finally(() => {
    clearTimeout(timer)
    job.signal.removeEventListener('abort', cancel)
  })
  job.signal.throwIfAborted()
  if (answer) return answer.status
  const after = `after ${timeoutMs() / 1000}s`
  logger.warn(`${job.logPrefix} download timed out ${after} with no progress for ${describeTarget(job)}`)
  const detail = progressSeen ? 'with no additional progress' : 'before any progress'
  throw new Error(`Download timed out ${after} ${detail} for ${describeTarget(job)}`)
}

/**
 * Continues the partial file of an earlier attempt, which is kept after a cancellation, a lost connection or the end of
 * the app.
 */
async function downloadResumingPartial(job: DownloadJob, transfer: Transfer): Promise<number> {
  const partial = `${transfer.destPath}.part`
  const removePartial = () => files.deleteAsync(partial, { idempotent: true })
  const offset = (await fileSize(partial)) ?? 0
  if (offset) logger.info(`[downloadShared] resuming ${targetKey(job)} from ${offset} bytes`)
  else await removePartial()

  // A server that ignores the range answers 200, and the platform then replaces the partial file
  const status = await request(job, transfer, partial, offset)
  if (isSuccess(status)) {
    await files.moveAsync({ from: partial, to: transfer.destPath })
    return status
  }
  // After a refused sign-in or from a busy server, the bytes that are here remain valid
  if (!offset || status === 401 || status === 429 || status >= 502) return status
  await removePartial()
  logger.info(`[downloadShared] resume of ${targetKey(job)} answered ${status}, not 206; starting over`)
  return downloadResumingPartial(job, transfer)
}

/**
 * Downloads one file, which appears at `destPath` only when it is complete. Returns the HTTP status, even for a failed
 * request. Throws when there isn't enough space, when the server stops sending, or when the job is cancelled.
 */
export async function downloadFileCrossPlatform(job: DownloadJob, transfer: Transfer): Promise<number> {
  const { destPath, expectedBytes, auth } = transfer
  const lackOfRoom = await findLackOfRoom((expectedBytes ?? 0) - ((await fileSize(`${destPath}.part`)) ?? 0))
  if (lackOfRoom) throw lackOfRoom
  await files.makeDirectoryAsync(parentOf(destPath), { intermediates: true })

  const status = await downloadResumingPartial(job, transfer)
  if (status !== 401) return status
  // The new login can be that of another account, which first waits for the end of the server's downloads
  const renewed = auth?.renew && (await untilAborted(auth.renew(auth.token), job.signal))
  if (renewed) {
    auth.token = renewed
    return downloadResumingPartial(job, transfer)
  }
  const Authorization = await signDigestAgain(transfer.url, transfer.headers?.['Authorization'])
  return Authorization
    ? downloadResumingPartial(job, { ...transfer, headers: { ...transfer.headers, Authorization } })
    : status
}
