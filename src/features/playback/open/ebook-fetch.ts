import { clamp } from 'es-toolkit/math'

const EBOOK_OFFLINE_MESSAGE = "You're offline. Connect to read this."
export const EBOOK_FAILED_MESSAGE = 'Download failed. Tap Read to try again.'
export const EBOOK_SLOW_MESSAGE = 'Still downloading. Try again in a bit.'
const EBOOK_STOPPED_MESSAGE = 'Download stopped. Tap Read to try again.'
const EBOOK_GONE_MESSAGE = 'This book is no longer on its server.'
export const EBOOK_BLOCKED_FALLBACK = "Couldn't start the download."

type Snapshot = { status: string; failedAttempts?: number | null }
type EbookFetch = { kind: 'ready' } | { kind: 'offline' | 'blocked' | 'failed' | 'stopped'; message: string }
type FetchPorts = {
  readState: () => Promise<Snapshot | null>
  isReachable: () => boolean | null | Promise<boolean | null>
  startDownload: () => Promise<{ error: string | null }>
  /** May reject to cancel the wait. */
  delay: (ms: number) => Promise<void>
  now: () => number
}
const POLL_MS = 200
const TIMEOUT_MS = 300_000
/** How long a status left over from an earlier attempt is waited out. */
const START_GRACE_MS = 5000

const offline = { kind: 'offline', message: EBOOK_OFFLINE_MESSAGE } as const
const failed = { kind: 'failed', message: EBOOK_FAILED_MESSAGE } as const

/** Starts an ebook's download unless it is running, and waits until the file is there or won't come. */
export async function fetchEbookForOpen(ports: FetchPorts): Promise<EbookFetch> {
  const { readState, now } = ports
  const isOffline = async () => (await ports.isReachable()) === false

  const first = await readState()
  if (first?.status === 'DOWNLOADED') return { kind: 'ready' }
  if (await isOffline()) return offline
  let seenInFlight = first?.status === 'DOWNLOADING'
  if (!seenInFlight) {
    const { error } = await ports.startDownload()
    if (error) return { kind: 'blocked', message: error }
  }

  const start = now()
  let earlierFailures: number | undefined
  for (; ; await ports.delay(POLL_MS)) {
    const snapshot = await readState()
    // The server lacks the book, and has been synced since
    if (!snapshot && seenInFlight) return { kind: 'stopped', message: EBOOK_GONE_MESSAGE }
    const status = snapshot?.status
    if (status === 'DOWNLOADED') return { kind: 'ready' }
    if (status !== 'DOWNLOADING' && status !== 'QUEUED') {
      if (!seenInFlight && now() - start < START_GRACE_MS) continue
      return !seenInFlight || status === 'ERROR'
        ? failed
        : { kind: 'stopped', message: EBOOK_STOPPED_MESSAGE }
    }
    seenInFlight = true
    const failures = snapshot?.failedAttempts ?? 0
    earlierFailures ??= failures
    if (status === 'QUEUED' && failures > earlierFailures) return (await isOffline()) ? offline : failed
    if (now() - start >= TIMEOUT_MS) return { kind: 'failed', message: EBOOK_SLOW_MESSAGE }
  }
}

export function ebookOpenLoadingLabel(
  row: { downloadStatus: string; downloadProgress?: number | null } | null | undefined,
): string | null {
  if (row?.downloadStatus === 'QUEUED') return 'Waiting to download'
  if (row?.downloadStatus !== 'DOWNLOADING') return null
  const percent = Math.round(clamp(row.downloadProgress ?? 0, 0, 100))
  return percent > 0 ? `Downloading ${percent}%` : 'Downloading'
}
