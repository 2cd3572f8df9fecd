import type { DownloadStatus } from '#app/database/schema.ts'
import { ExplainedError, failureCodeOf, httpStatusOf } from '#app/lib/errors/failure-code.ts'
import { recordOf } from '#app/lib/json/loose-json.ts'

export const DOWNLOAD_STATUS_WORDS = {
  queued: 'Waiting to download',
  retrying: 'Retrying',
  downloading: 'Downloading',
  downloaded: 'Downloaded',
  paused: 'Paused',
  error: 'Needs attention',
} as const

/** What `toDownloadFailureMessage` has returned. */
type StoredFailure = string | null | undefined

/** True while a download is queued or running. */
export const isDownloadActive = (status: DownloadStatus | null | undefined): boolean =>
  status === 'DOWNLOADING' || status === 'QUEUED'

/** Such as "ECONNREFUSED". */
function networkCodeOf(error: unknown): string | null {
  const { code, cause } = recordOf(error)
  if (typeof code === 'string' && /^[A-Z_]+$/.test(code)) return code
  return cause ? networkCodeOf(cause) : null
}

/**
 * Returns what the row of a failed download keeps: a code with the HTTP status or the network's code, such as "unreachable
 * 503", and the words of an `ExplainedError`.
 */
export function toDownloadFailureMessage(error: unknown): string {
  const code = failureCodeOf(error)
  const detail = httpStatusOf(error) ?? (code === 'unreachable' && networkCodeOf(error))
  const explanation = error instanceof ExplainedError ? `: ${error.message.replace(/\.$/, '')}` : ''
  return [code, detail].filter(Boolean).join(' ') + explanation
}

const TRY_AGAIN = 'Try the download again. If it still fails, check the server and your connection.'
const FAILURES: Partial<Record<string, { reason: string; advice?: string }>> = {
  unreachable: { reason: "Can't reach the server" },
  signInNeeded: {
    reason: 'Sign in to the server again',
    advice: 'Sign in to this source again in Settings → Servers & Sources, then retry.',
  },
  gone: {
    reason: 'The server no longer has this file',
    advice: 'Check that the file is still available on its server, then sync the library before retrying.',
  },
  noRoom: {
    reason: 'Not enough storage',
    advice: 'Free some space on this device, then retry the download.',
  },
  refused: { reason: 'The server refused the download' },
  damaged: {
    reason: "This book can't be opened",
    advice: 'Its file may be damaged on the server. Replace it there, then retry the download.',
  },
}

/** In rows of earlier versions, the error's message stands in place of the code. They have no reason. */
function readFailure(stored: StoredFailure) {
  const [, code = '', status, networkCode, explanation] =
    /^(\w+)(?: (?:(\d{3})|([A-Z_]+)))?(?:: (.+))?$/.exec(stored ?? '') ?? []
  const known = FAILURES[code]
  const general = code === 'unreachable' && status ? 'The server had a problem' : known?.reason
  return {
    code,
    status,
    networkCode,
    reason: (known && explanation) ?? general ?? null,
    // An explanation says what to do
    advice: known?.advice ?? (known && explanation ? null : TRY_AGAIN),
  }
}

export const needsSignIn = (stored: StoredFailure): boolean => readFailure(stored).code === 'signInNeeded'

/** Returns a short reason for the user, or null when there is none to tell. */
export const downloadFailureReason = (stored: StoredFailure): string | null => readFailure(stored).reason

export function downloadErrorExplanation(stored: StoredFailure): string {
  const { status, networkCode, reason, advice } = readFailure(stored)
  return [
    `${reason ?? 'The download could not finish'}.`,
    status && `Server response: HTTP ${status}.`,
    networkCode && `Network error code: ${networkCode}.`,
    advice,
  ]
    .filter(Boolean)
    .join('\n\n')
}

export function downloadStatusLabel(
  status: DownloadStatus,
  {
    progress,
    failedAttempts,
    lastError,
  }: { progress?: number | null; failedAttempts?: number | null; lastError?: StoredFailure } = {},
): string {
  const words = DOWNLOAD_STATUS_WORDS
  const withReason = (word: string) => [word, downloadFailureReason(lastError)].filter(Boolean).join(': ')
  switch (status) {
    case 'DOWNLOADING':
      return progress && progress > 0 ? `${words.downloading} ${Math.round(progress)}%` : words.downloading
    case 'DOWNLOADED':
      return words.downloaded
    case 'PAUSED':
      return words.paused
    case 'ERROR':
      return withReason(words.error)
    case 'QUEUED':
      return (failedAttempts ?? 0) > 0 ? withReason(words.retrying) : words.queued
    default:
      return words.queued
  }
}
