import type { DownloadTarget } from '#app/database/storage/download-budget.ts'
import { errorText } from '#app/lib/error-text.ts'

/* Rules for failed downloads: how a failure is classified, and when the download may be tried again. */

export const DOWNLOAD_INITIAL_ACTIVITY_TIMEOUT_MS = 60_000
export const DOWNLOAD_STALL_TIMEOUT_MS = 180_000

const PERMANENT_DOWNLOAD_HTTP_STATUS_CODES = [400, 401, 403, 404, 405, 410]
/** Errors of the device and of servers have no class of ours, nor has an error that went through an endpoint. */
const PERMANENT_TEXTS = [
  'not enough storage',
  'no space left',
  'ENOSPC',
  'disk is full',
  'insufficient storage',
  'no acquisition url',
  'no download url',
  'not associated with a plex server',
  'not from a plex server',
  'did not originate from a server',
  'has no serverbookuuid',
  'has no tracks',
  'has no audio files',
  'has no media parts',
  'has no playable readingorder',
  'book_error_openFailed',
  'book_error_publicationIsNotValid',
].map((text) => text.toLowerCase())

const fieldOf = (error: unknown, name: string): unknown =>
  typeof error === 'object' && error !== null ? Reflect.get(error, name) : undefined
export function downloadErrorMessage(error: unknown): string {
  const message = fieldOf(error, 'message')
  if (typeof message === 'string') return message
  return error === null || error === undefined ? '' : errorText(error)
}
const statusInText = (error: unknown): string | undefined =>
  /HTTP\s+(\d{3})/i.exec(downloadErrorMessage(error))?.[1]
/** Returns the status of the server's answer. Sources wrap its error in others, which have it as their cause. */
export function httpStatusOfFailure(error: unknown): number | undefined {
  const status = fieldOf(error, 'status') ?? statusInText(error)
  const cause = fieldOf(error, 'cause')
  return Number(status) || (cause ? httpStatusOfFailure(cause) : undefined)
}
const hasStatus = (error: unknown, codes: readonly number[]) =>
  codes.includes(httpStatusOfFailure(error) ?? 0)

/** Thrown by whoever knows that a retry would fail too. */
export class PermanentDownloadError extends Error {}

export type DownloadFailureKind = 'permanent' | 'transient'
/** A transient failure returns to the queue; a permanent one waits for the user. */
export function classifyDownloadError(error: unknown): DownloadFailureKind {
  const message = downloadErrorMessage(error).toLowerCase()
  return error instanceof PermanentDownloadError ||
    fieldOf(error, 'code') === 'HOME_NETWORK' ||
    isSourceGone(error) ||
    hasStatus(error, PERMANENT_DOWNLOAD_HTTP_STATUS_CODES) ||
    PERMANENT_TEXTS.some((text) => message.includes(text))
    ? 'permanent'
    : 'transient'
}

/** Returns true when the server no longer has the file, at least not where the last sync found it. */
export const isSourceGone = (error: unknown): boolean =>
  fieldOf(error, 'failureCode') === 'gone' || hasStatus(error, [404, 410])

const CAUSES = [
  [/Incomplete download|LR_DL_TRUNCATED/i, 'truncated'],
  [/stalled|timed out/i, 'stalled'],
  [/storage|space/i, 'storage'],
  [/HTTP\s+\d{3}/i, 'http'],
  [/extract|zip/i, 'extract'],
  [/offline|network|connection|internet/i, 'network'],
] as const
/** Returns a label for crash reports. */
export const downloadFailureCause = (error: unknown): string =>
  CAUSES.find(([pattern]) => pattern.test(downloadErrorMessage(error)))?.[1] ?? 'other'

const MAX_MESSAGE_LENGTH = 200
/**
 * Returns the text that is stored on the format's row. It names the HTTP status, by which the row later offers to sign in
 * again.
 */
export function toDownloadFailureMessage(error: unknown): string {
  const text = downloadErrorMessage(error).replace(/\s+/g, ' ').trim() || 'Unknown error'
  const status = statusInText(error) ? undefined : httpStatusOfFailure(error)
  const message = status ? `HTTP ${status}: ${text}` : text
  return message.length > MAX_MESSAGE_LENGTH ? `${message.slice(0, MAX_MESSAGE_LENGTH - 1)}…` : message
}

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
