import type { DownloadStatus } from '#app/database/schema.ts'

export const DOWNLOAD_STATUS_WORDS = {
  queued: 'Waiting to download',
  retrying: 'Retrying',
  downloading: 'Downloading',
  downloaded: 'Downloaded',
  paused: 'Paused',
  error: 'Needs attention',
} as const

type ErrorText = string | null | undefined

/** True while a download is queued or running. */
export const isDownloadActive = (status: DownloadStatus | null | undefined): boolean =>
  status === 'DOWNLOADING' || status === 'QUEUED'

const httpStatusOf = (error: ErrorText) => Number(/HTTP\s+(\d{3})/i.exec(error ?? '')?.[1])

const NO_ACCESS = /account can't open this book/i
/** Some sources say it in words, without the status. */
export const needsSignIn = (error: ErrorText): boolean =>
  !NO_ACCESS.test(error ?? '') &&
  ([401, 403].includes(httpStatusOf(error)) || /sign in .*again/i.test(error ?? ''))

export const NO_ROOM = 'Not enough storage'
const FILE_GONE = 'The server no longer has this file'
/** The first match wins: a full disk is the better explanation of a dropped connection. */
const REASONS: [RegExp, string][] = [
  [/folder with your books/i, 'The disk with your books is away'],
  [/no space|ENOSPC|disk is full|insufficient storage|not enough (free )?(storage|space)/i, NO_ROOM],
  [
    /network|offline|timed out|timeout|could not connect|connection|unreachable|NSURLErrorDomain/i,
    "Can't reach the server",
  ],
  [/missing on (the|your)|moved or deleted|changed on BookOrbit/i, FILE_GONE],
  [
    /book_error_(openFailed|publicationIsNotValid)|has no (playable readingorder|tracks|audio files|media parts)/i,
    "This book can't be opened",
  ],
  [NO_ACCESS, "Your account can't open this book"],
  [/account may not download/i, 'Your account may not download books'],
  [
    /no (acquisition|download) url|not (associated with|from) a plex server|did not originate from a server|has no serverbookuuid/i,
    'This book has no download',
  ],
]

/** Returns a short reason for the user, or null when the error is not recognised. */
export function downloadFailureReason(error: ErrorText): string | null {
  if (!error) return null
  if (needsSignIn(error)) return 'Sign in to the server again'
  const status = httpStatusOf(error)
  if (status === 404 || status === 410) return FILE_GONE
  if (status >= 500 && status <= 599) return 'The server had a problem'
  const reason = REASONS.find(([pattern]) => pattern.test(error))?.[1] ?? null
  const [, missing] = /([\d.]+ [MG]B) more must be free/.exec(error) ?? []
  return reason === NO_ROOM && missing ? `${NO_ROOM}, ${missing} more needed` : reason
}

export function downloadStatusLabel(
  status: DownloadStatus,
  {
    progress,
    failedAttempts,
    lastError,
  }: { progress?: number | null; failedAttempts?: number | null; lastError?: ErrorText } = {},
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
