import type { PlayerTrack } from '#app/lib/publication/player-track.ts'

export type AudioFormat = PlayerTrack['format']

export const isAudioFormat = (format: unknown): format is AudioFormat =>
  format === 'audiobook' || format === 'readaloud'

/** For logs: without the address, which can hold a token. */
export const summarizeTrack = ({ bookUuid, format, relativeUri, title, duration }: PlayerTrack) => ({
  bookUuid,
  format,
  relativeUri,
  title,
  duration,
})

/** Restores the fields that a native player drops from the tracks it was given. */
export function hydrateNativeTrack(native: PlayerTrack, known: readonly PlayerTrack[]): PlayerTrack {
  if (isAudioFormat(native.format)) return native
  const match = known.find(
    ({ bookUuid, uri, relativeUri }) =>
      bookUuid === native.bookUuid && (uri === native.uri || relativeUri === native.relativeUri),
  )
  return match ? { ...native, ...match } : native
}

/** 0 when the list doesn't hold the track. */
export const indexOfTrack = (tracks: readonly PlayerTrack[], { uri }: PlayerTrack): number =>
  Math.max(
    0,
    tracks.findIndex((track) => track.uri === uri),
  )
