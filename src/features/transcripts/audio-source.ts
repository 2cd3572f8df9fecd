import { audioEndsEarly } from '#app/features/downloads/audio-integrity.ts'
import { syncErrorMessage } from '#app/lib/error-text.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import type { AudioLength, StreamAccess } from '#app/platform/speech/recognition.ts'
import { CHUNK_SECONDS, isLocalTrack } from './chunks.ts'

const TRUNCATION_SLACK_SECONDS = 8

/** Returns the audio of a track for speech recognition, which reads files and plain HTTP streams, but no playlists. */
export function trackAudioSource(
  track: Pick<PlayerTrack, 'uri' | 'mimeType'>,
): 'local' | 'stream' | 'unsupported' {
  if (isLocalTrack(track)) return 'local'
  const isPlaylist = /^[^?#]*\.m3u8(?:[?#]|$)/i.test(track.uri) || /mpegurl/i.test(track.mimeType)
  return /^https?:\/\//i.test(track.uri) && !isPlaylist ? 'stream' : 'unsupported'
}

export const streamAccessFor = (track: PlayerTrack, allowsCellular: boolean): StreamAccess => ({
  cookieServerUuid: track.streamAuth?.serverUuid ?? null,
  allowsCellular,
})

const STREAM_ERRORS = [
  ['network', /LR_STREAM_NETWORK/],
  ['unfetchable', /LR_STREAM_UNFETCHABLE/],
  ['truncated', /LR_STREAM_TRUNCATED/],
  ['missing', /\bLR_STREAM_HTTP\b\D*\b(404|410)\b/],
] as const

export const streamErrorKind = (error: unknown) =>
  STREAM_ERRORS.find(([, pattern]) => pattern.test(syncErrorMessage(error)))?.[0] ?? null

/** Returns null when the error isn't about the speech model. "stopped": the user ended its download. */
export function modelErrorKind(error: unknown): 'stopped' | 'failed' | null {
  const text = syncErrorMessage(error)
  if (text.includes('LR_MODEL_STOPPED')) return 'stopped'
  return text.includes('LR_MODEL_') ? 'failed' : null
}

/** Decides what it means that a server has no audio for a chunk: the measured length of the stream may explain it. */
export function missingChunkVerdict(
  length: AudioLength | { error: unknown },
  chunkStart: number,
  trackDuration: number,
): 'retry' | 'truncated' | 'missing' {
  if ('error' in length) {
    const kind = streamErrorKind(length.error)
    return kind === 'missing' || kind === 'truncated' ? kind : 'retry'
  }
  const early = audioEndsEarly(length)
  if (!early || trackDuration <= 0) return 'retry'
  return chunkStart + CHUNK_SECONDS + TRUNCATION_SLACK_SECONDS >= trackDuration * early.audioShare
    ? 'truncated'
    : 'retry'
}
