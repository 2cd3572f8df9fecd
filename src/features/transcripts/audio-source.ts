import { audioEndsEarly } from '#app/features/downloads/audio-integrity.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import type { AudioLength, StreamAccess } from '#app/platform/speech/recognition.ts'
import { CHUNK_SECONDS, isLocalTrack } from './chunks.ts'
import { transcriptFailureCode } from './failures.ts'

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

/** Decides what it means that a server has no audio for a chunk: the measured length of the stream may explain it. */
export function missingChunkVerdict(
  length: AudioLength | { error: unknown },
  chunkStart: number,
  trackDuration: number,
): 'retry' | 'truncated' | 'missing' {
  if ('error' in length) {
    const code = transcriptFailureCode(length.error)
    if (code === 'LR_STREAM_GONE') return 'missing'
    return code === 'LR_STREAM_TRUNCATED' ? 'truncated' : 'retry'
  }
  const early = audioEndsEarly(length)
  if (!early || trackDuration <= 0) return 'retry'
  return chunkStart + CHUNK_SECONDS + TRUNCATION_SLACK_SECONDS >= trackDuration * early.audioShare
    ? 'truncated'
    : 'retry'
}
