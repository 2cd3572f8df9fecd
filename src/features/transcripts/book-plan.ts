import { sumBy } from 'es-toolkit/math'
import type { BookTranscriptJob } from '#app/platform/speech/recognition.ts'
import { chunksIn, isLocalTrack, trackKeyOf } from './chunks.ts'
import type { TranscriptStatus } from './queries.ts'
import type { BookTranscriptView } from './slice.ts'

const BOOK_TRANSCRIPT_JOB_LIFETIME_SECONDS = 14 * 86_400

/** Returns null for a streamed book, which is transcribed only while it is played. */
export function bookTranscriptJobFor({
  tracks,
  nowMs,
  ...job
}: Pick<BookTranscriptJob, 'mapPath' | 'audioBookUuid' | 'origin'> & {
  tracks: readonly { uri: string; duration: number }[]
  nowMs: number
}): BookTranscriptJob | null {
  const timed = tracks.filter(({ duration }) => duration > 0)
  if (!timed.length || !tracks.every(isLocalTrack)) return null
  return {
    ...job,
    tracks: timed.map(({ uri, duration }) => ({ audioPath: uri, trackKey: trackKeyOf(uri), duration })),
    expiresAt: Math.floor(nowMs / 1000) + BOOK_TRANSCRIPT_JOB_LIFETIME_SECONDS,
  }
}

export const bookTranscriptChunkTotal = (tracks: readonly { duration: number }[]): number =>
  sumBy(tracks, ({ duration }) => chunksIn(duration))

/** Returns why a book isn't transcribed, or null when it is: immediately for the user, else in the background. */
export function bookTranscriptSkipReason({
  origin,
  available,
  status,
  hasJob,
  entryHasDownloadedEbook,
}: {
  origin: BookTranscriptJob['origin']
  available: boolean
  status: TranscriptStatus | null
  hasJob: boolean
  entryHasDownloadedEbook?: boolean
}): string | null {
  if (status === 'COMPLETE') return 'saved'
  if (!available) return 'not available'
  if (!hasJob) return 'not downloaded'
  if (origin === 'user') return null
  if (entryHasDownloadedEbook && !status) return 'has ebook'
  return status === 'FAILED' ? 'failed' : null
}

const PILL_LABELS = { QUEUED: 'Transcribe Now', FAILED: 'Try Transcribing Again' }

export function bookTranscriptPill(
  view: BookTranscriptView | null,
  downloaded: boolean,
): { label: string; actionable: boolean } | null {
  if (!downloaded || view?.status === 'COMPLETE') return null
  if (view?.status !== 'RUNNING')
    return { label: view?.status ? PILL_LABELS[view.status] : 'Transcribe Book', actionable: true }
  const percent = view.total ? Math.min(99, Math.floor((view.stored * 100) / view.total)) : 0
  return { label: `Transcribing ${percent}%`, actionable: false }
}
