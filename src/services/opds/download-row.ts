import type { DownloadStatus } from '#app/database/schema.ts'
import { DOWNLOAD_STATUS_WORDS } from '#app/features/library/download-status.ts'

/** One format row of a catalog entry. */
export type OpdsDownloadRowState = {
  /** The download of this row is being started. */
  isPending: boolean
  /** This link was the last one started for its format. Only then are status and progress given. */
  isActive: boolean
  status?: DownloadStatus | null
  progress?: number | null
  isDispatchingOther: boolean
}

const STARTING = 'Starting download…'
const SUBTITLES: Record<Exclude<DownloadStatus, 'DOWNLOADING'>, string> = {
  NONE: 'Download',
  WANTED: STARTING,
  QUEUED: DOWNLOAD_STATUS_WORDS.queued,
  PAUSED: DOWNLOAD_STATUS_WORDS.paused,
  DOWNLOADED: DOWNLOAD_STATUS_WORDS.downloaded,
  ERROR: 'Download failed. Tap to retry.',
}

export function opdsDownloadSubtitle({
  isPending,
  isActive,
  status,
  progress,
}: OpdsDownloadRowState): string {
  if (isPending) return STARTING
  if (!isActive) return SUBTITLES.NONE
  if (status === 'DOWNLOADING') return `Downloading… ${progress ?? 0}%`
  return status ? SUBTITLES[status] : STARTING
}

export const opdsDownloadRowDisabled = ({
  isDispatchingOther,
  isActive,
  status,
}: OpdsDownloadRowState): boolean =>
  isDispatchingOther || (isActive && status !== 'NONE' && status !== 'ERROR')
