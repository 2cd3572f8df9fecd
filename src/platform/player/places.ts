import type { Locator } from '#app/lib/publication/locator.ts'
import type { Clip } from '#app/lib/publication/manifests.ts'
import { chapterTitleAt, type PlayerTrack } from '#app/lib/publication/player-track.ts'

/** Seconds within one of the loaded tracks. */
export type Place = { index: number; seconds: number }

const lengthOf = (track: PlayerTrack | undefined) => Math.max(0, track?.duration || 0)

/** So many seconds on or back, through as many tracks as it takes; tracks of unknown length are not left. */
export function placeAfter(tracks: PlayerTrack[], { index, seconds }: Place, by: number): Place {
  let at = seconds + by
  while (at < 0 && lengthOf(tracks[index - 1])) at += lengthOf(tracks[--index])
  while (tracks[index + 1] && lengthOf(tracks[index]) && at >= lengthOf(tracks[index]))
    at -= lengthOf(tracks[index++])
  return { index, seconds: Math.max(0, at) }
}

export const isBefore = (a: Place, b: Place): boolean =>
  a.index < b.index || (a.index === b.index && a.seconds < b.seconds)

/** In what is sorted by its start, the last that has begun; before all of them, the first. */
export function lastBegun(starts: number[], seconds: number): number {
  const next = starts.findIndex((start) => start > seconds)
  return next === -1 ? starts.length - 1 : Math.max(0, next - 1)
}

/** A moment of a track as a place in its book. */
function audioLocator(tracks: PlayerTrack[], { index, seconds }: Place): Locator {
  const track = tracks[index]!
  const { relativeUri, mimeType, duration } = track
  const title = chapterTitleAt(track, seconds)
  const sum = (some: PlayerTrack[]) => some.reduce((all, one) => all + lengthOf(one), 0)
  const time = duration > 0 ? Math.min(seconds, duration) : seconds
  const total = sum(tracks)
  return {
    href: relativeUri,
    type: mimeType || 'audio/mpeg',
    ...(title && { title }),
    locations: {
      fragments: [`t=${time}`],
      ...(duration > 0 && { progression: time / duration }),
      ...(total && { totalProgression: Math.min(1, (sum(tracks.slice(0, index)) + time) / total) }),
    },
  }
}

/**
 * What is kept of a place: in a readaloud the sentence that is heard, else the moment. An audiobook can have sentences
 * too, but those stand in another book.
 */
export function recordedLocator(tracks: PlayerTrack[], place: Place, clip: Clip | null): Locator {
  const sentence = tracks[place.index]!.format === 'readaloud' ? clip?.locator : undefined
  return sentence ?? audioLocator(tracks, place)
}
