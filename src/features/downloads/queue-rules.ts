import type { DownloadTarget } from '#app/database/storage/download-budget.ts'
import { failureCodeOf, httpStatusOf } from '#app/lib/errors/failure-code.ts'

/* Rules for failed downloads: how a failure is classified, and when the download may be tried again. */

export const DOWNLOAD_INITIAL_ACTIVITY_TIMEOUT_MS = 60_000
export const DOWNLOAD_STALL_TIMEOUT_MS = 180_000

/** After any other answer, such as 409 or 423, the server may send the file later. */
const PERMANENT_DOWNLOAD_HTTP_STATUS_CODES = [400, 401, 403, 404, 405, 410]

export type DownloadFailureKind = 'permanent' | 'transient'
/**
 * A transient failure returns to the queue; a permanent one waits for the user. What may have gone wrong on the way is
 * tried once more. `previous` is the row's last failure.
 */
export function classifyDownloadError(error: unknown, previous: string | null): DownloadFailureKind {
  const code = failureCodeOf(error)
  const status = httpStatusOf(error)
  const isRefusedNow =
    code === 'refused' && !!status && !PERMANENT_DOWNLOAD_HTTP_STATUS_CODES.includes(status)
  const isNew = ['damaged', 'broken'].includes(code) && !previous?.startsWith(code)
  return code === 'unreachable' || isRefusedNow || isNew ? 'transient' : 'permanent'
}

/** Returns true when the server no longer has the file, at least not where the last sync found it. */
export const isSourceGone = (error: unknown): boolean => failureCodeOf(error) === 'gone'

const BACKOFF_MS = [0, 30_000, 60_000, 300_000, 900_000]
const getRequeueBackoffMs = (attempts: number): number =>
  BACKOFF_MS[Math.min(Math.max(0, Math.floor(attempts)), BACKOFF_MS.length - 1)] ?? 0

/** SQLite writes UTC times without a time zone. */
function parseSqliteUtcTimestamp(text: string | null | undefined): number | null {
  if (!text) return null
  const time = Date.parse(text.includes('T') ? text : `${text.replace(' ', 'T')}Z`)
  return Number.isFinite(time) ? time : null
}

export type QueuedDownload = DownloadTarget & { downloadFailedAttempts: number; updatedAt: string }
/** The back-off counts from the row's last write, normally the one that recorded its failure. */
export function partitionQueuedByBackoff(
  rows: readonly QueuedDownload[],
  now: number,
): { eligible: QueuedDownload[]; nextEligibleInMs: number | null } {
  const eligible: QueuedDownload[] = []
  let nextEligibleInMs: number | null = null
  for (const row of rows) {
    const written = row.downloadFailedAttempts > 0 ? parseSqliteUtcTimestamp(row.updatedAt) : null
    const wait = written === null ? 0 : written + getRequeueBackoffMs(row.downloadFailedAttempts) - now
    if (wait <= 0) eligible.push(row)
    else nextEligibleInMs = Math.min(wait, nextEligibleInMs ?? wait)
  }
  return { eligible, nextEligibleInMs }
}
