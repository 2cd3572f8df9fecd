import { audioEndsEarly } from '#app/features/downloads/audio-integrity.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import type { AudioLength, StreamAccess } from '#app/platform/speech/recognition.ts'
import { CHUNK_SECONDS, isLocalTrack } from './chunks.ts'
import { STREAM_NOT_FETCHABLE, transcriptFailureCode } from './failures.ts'

const TRUNCATION_SLACK_SECONDS = 8

/** Returns the audio of a track for speech recognition, which reads files and plain HTTP streams, but no playlists. */
export function trackAudioSource(
  track: Pick<PlayerTrack, 'uri' | 'mimeType'>,
): 'local' | 'stream' | 'unsupported' {
  if (isLocalTrack(track)) return 'local'
  const isPlaylist = /^[^?#]*\.m3u8(?:[?#]|$)/i.test(track.uri) || /mpegurl/i.test(track.mimeType)
  return /^https?:\/\//i.test(track.uri) && !isPlaylist ? 'stream' : 'unsupported'
}

type Tracks = readonly PlayerTrack[]
export const isStreamed = (tracks: Tracks): boolean =>
  tracks.some((track) => trackAudioSource(track) === 'stream')
const audioSourceIneligibility = (tracks: Tracks): string | null =>
  tracks.some((track) => trackAudioSource(track) === 'unsupported') ? STREAM_NOT_FETCHABLE : null
/** Returns why an ebook can't follow these tracks, or null. */
export const autoReadaloudIneligibility = ({ tracks }: { tracks: Tracks }): string | null =>
  tracks[0]?.format === 'audiobook' ? audioSourceIneligibility(tracks) : 'not an audiobook'

export const streamAccessFor = (track: PlayerTrack, allowsCellular: boolean): StreamAccess => ({
  cookieServerUuid: track.streamAuth?.serverUuid ?? null,
  allowsCellular,
})

/** What the app does about each error of a stream. Others may pass. */
const STREAM_ERRORS: Partial<Record<string, 'network' | 'unfetchable' | 'truncated' | 'missing'>> = {
  LR_STREAM_NETWORK: 'network',
  LR_STREAM_UNFETCHABLE: 'unfetchable',
  LR_STREAM_TRUNCATED: 'truncated',
  LR_STREAM_GONE: 'missing',
}
export const streamErrorKind = (error: unknown) => STREAM_ERRORS[transcriptFailureCode(error)] ?? null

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
