import { clamp } from 'es-toolkit/math'
import { decodeUriOrKeep } from '#app/lib/addresses/decode-uri.ts'

/** Audio is transcribed and aligned in chunks of this length. */
export const CHUNK_SECONDS = 60
/** Live alignment slows down once it is this many chunks ahead of the listener. */
export const AHEAD_CHUNKS = 10

export type Chunk = { track: number; chunk: number }

/**
 * Returns a key for an audio file that stays the same when the token or the server in its URI changes. It is the whole
 * path on a server, as some servers call every file "content", or every episode "audio.mp3". A Storyteller stream has
 * the names of the downloaded files after "listen", so that a download keeps what was recognised before it.
 */
export function trackKeyOf(uri: string): string {
  const path = uri.split(/[?#]/, 1)[0]!
  // Between the number of a Plex part and its name is the time of its last change
  const part = /\/library\/parts\/(\d+)\/[^/]+\/(file\.[^/]*)$/.exec(path)
  return part
    ? `${part[1]}-${part[2]}`
    : decodeUriOrKeep(path.replace(/^https?:\/\/[^/]*\/(?:.*\/listen\/)?|^.*\//i, ''))
}

export const isLocalTrack = ({ uri }: { uri: string }): boolean =>
  uri.startsWith('file://') || uri.startsWith('/')
export const chunkKey = ({ track, chunk }: Chunk): string => `${track}:${chunk}`
export const chunksIn = (duration: number): number => (duration > 0 ? Math.ceil(duration / CHUNK_SECONDS) : 0)

/** Returns the first unfinished chunk from the listening position on, or else the nearest one before it. */
export function nextChunk(
  tracks: readonly { duration: number }[],
  place: { track: number; seconds: number },
  handled: ReadonlySet<string>,
): Chunk | null {
  const track = clamp(place.track, 0, Math.max(0, tracks.length - 1))
  const count = chunksIn(tracks[track]?.duration ?? 0)
  if (!count) return null
  const current = clamp(Math.floor(place.seconds / CHUNK_SECONDS), 0, count - 1)
  const unhandled = tracks
    .flatMap(({ duration }, index) =>
      Array.from({ length: chunksIn(duration) }, (_, chunk) => ({ track: index, chunk })),
    )
    .filter((chunk) => !handled.has(chunkKey(chunk)))
  return (
    unhandled.find((each) => each.track > track || (each.track === track && each.chunk >= current)) ??
    unhandled.at(-1) ??
    null
  )
}
