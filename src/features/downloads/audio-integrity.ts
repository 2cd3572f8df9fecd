import { formatTime } from '#app/features/playback/time-labels.ts'

/* An MP4 file declares its own length, so one that was cut short at its source can be told from a whole one. */

export type AudioFileLength = { size: number; declared: number | null; dataStart?: number | null }

export function audioEndsEarly({ size, declared, dataStart }: AudioFileLength) {
  if (declared === null || size <= 0 || declared <= size) return null
  const header = dataStart && dataStart > 0 && dataStart < size ? dataStart : 0
  return {
    size,
    declared,
    percent: Math.floor((size * 100) / declared),
    /** The fraction of the audio data that is there. */
    audioShare: (size - header) / (declared - header),
  }
}

/** Returns null for a file whose format declares no length, or that can't be reached. */
export function integrityCheckable(uri: string): { streamed: boolean; ext: string } | null {
  const path = uri.replace(/[?#].*/s, '')
  const ext = path.slice(path.lastIndexOf('.') + 1).toLowerCase()
  if (!['m4b', 'm4a', 'mp4'].includes(ext)) return null
  if (/^https?:\/\//i.test(uri)) return { streamed: true, ext }
  return uri.startsWith('file://') || uri.startsWith('/') ? { streamed: false, ext } : null
}

/** `endsAt` is in seconds into the book. */
export function incompleteAudioNotice(
  length: AudioFileLength,
  { startInBook, duration }: { startInBook: number; duration: number },
): { endsAt: number; percent: number; message: string } | null {
  const early = audioEndsEarly(length)
  if (!early || duration <= 0) return null
  const endsAt = startInBook + duration * early.audioShare
  return {
    endsAt,
    percent: early.percent,
    message: `Audio file incomplete: it stops near ${formatTime(endsAt)}`,
  }
}
