import type { LibraryEntry } from '#app/database/entries/library-entries.ts'
import type { BookFormat, DownloadStatus } from '#app/database/schema.ts'
import { withRecordingWarning } from '#app/features/book-menu/confirmations.ts'
import { httpStatusOfFailure } from '#app/features/downloads/queue-rules.ts'
import {
  downloadFailureReason,
  downloadStatusLabel,
  needsSignIn,
  NO_ROOM,
} from '#app/features/library/download-status.ts'
import { countOf } from '#app/lib/format.ts'
import { sizeLabel } from './kinds.ts'

/** One format of a book, or a book's narration job. */
export type DownloadListRow = {
  key: string
  bookUuid: string
  title: string
  book?: LibraryEntry
  /** Null for a book that was imported on this device. */
  serverUuid: string | null
  format: BookFormat
  isPodcast: boolean
  isSerial: boolean
  status: DownloadStatus | 'GENERATING'
  progress: number
  failedAttempts: number
  lastError: string | null
  auto: boolean
  /** Audio that was generated from this ebook goes with it. */
  losesRecording?: boolean
  bytes?: number
  /** `queued` is true while another book is being narrated. */
  narration?: { done: number; total: number; queued: boolean }
}

const FORMAT_LABELS = { audiobook: 'Audiobook', ebook: 'Ebook', readaloud: 'Readaloud' }
export const formatLabel = ({ format, isPodcast }: DownloadListRow): string =>
  isPodcast ? 'Podcast' : FORMAT_LABELS[format]

export function statusText(row: DownloadListRow): string {
  const { status, narration } = row
  if (narration) {
    if (status === 'ERROR') return 'Generating audio failed'
    if (narration.queued) return 'Waiting to generate audio'
    return narration.total > 0
      ? `Generating audio, ${narration.done} of ${narration.total}`
      : 'Generating audio…'
  }
  if (status === 'DOWNLOADED')
    return sizeLabel(row.bytes, 'Downloaded') + (row.auto ? ' · Auto-download' : '')
  // The percentage is shown from the start, so that all rows look alike
  if (status === 'DOWNLOADING' || status === 'GENERATING') return `Downloading ${Math.round(row.progress)}%`
  return downloadStatusLabel(status, row)
}

function adviceFor(reason: string | null, status: number | undefined, lastError: string | null): string {
  if (reason?.startsWith(NO_ROOM)) return 'Free some space on this device, then retry the download.'
  if (needsSignIn(lastError))
    return 'Sign in to this source again in Settings → Servers & Sources, then retry.'
  if (status === 404 || status === 410)
    return 'Check that the file is still available on its server, then sync the library before retrying.'
  return 'Try the download again. If it still fails, check the server and your connection.'
}

export function downloadErrorExplanation(lastError: string | null): string {
  const reason = downloadFailureReason(lastError)
  const status = httpStatusOfFailure(lastError)
  const code = /NSURLErrorDomain\s+(?:Code\s*=\s*)?(-?\d+)/i.exec(lastError ?? '')?.[1]
  return [
    `${reason ?? 'The download could not finish'}.`,
    status && `Server response: HTTP ${status}.`,
    code && `Network error code: ${code}.`,
    adviceFor(reason, status, lastError),
  ]
    .filter(Boolean)
    .join('\n\n')
}

/** Removing it deletes the whole book: there is no server to get it from again. */
export const isImportedDownload = (row: DownloadListRow): boolean =>
  // A followed story has no server, but is loaded from its site
  row.serverUuid === null && !row.isSerial && row.status === 'DOWNLOADED'

export type DownloadRemovalAction = {
  kind: 'narration' | 'cancel' | 'remove'
  bookUuid: string
  format: BookFormat
  deleteRecord: boolean
  keys: string[]
}
/** Running work is stopped first. An imported book is removed in one step, whichever of its formats are selected. */
export function downloadRemovalActions(rows: readonly DownloadListRow[]): DownloadRemovalAction[] {
  const steps = new Map<string, DownloadRemovalAction>()
  for (const row of rows) {
    const { bookUuid, format, key } = row
    const deleteRecord = isImportedDownload(row)
    const id = deleteRecord ? bookUuid : key
    const kind = row.narration ? 'narration' : row.status === 'DOWNLOADED' ? 'remove' : 'cancel'
    steps.set(id, { kind, bookUuid, format, deleteRecord, keys: [...(steps.get(id)?.keys ?? []), key] })
  }
  return [...steps.values()].toSorted((a, b) => Number(a.kind === 'remove') - Number(b.kind === 'remove'))
}

export function downloadRemovalConfirmation(rows: readonly DownloadListRow[]): string {
  const imported = new Set(rows.filter(isImportedDownload).map(({ bookUuid }) => bookUuid)).size
  const question = `Remove ${countOf(rows.length, 'selected download')} from this device? In-progress downloads and narration jobs will be cancelled. Server copies are not changed.`
  const message = withRecordingWarning(
    question,
    rows.some(({ losesRecording }) => losesRecording),
  )
  return imported
    ? `${message}\n\n${countOf(imported, 'imported book')} will be deleted entirely, including all formats and the library entry, even if only one format was selected. There is no server copy to restore. Keep the original import files if you need them.`
    : message
}
