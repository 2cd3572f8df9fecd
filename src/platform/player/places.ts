import { audioLocatorAtTrackTime } from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { Clip } from '#app/lib/publication/manifests.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'

/** Seconds within one of the loaded tracks. */
export type Place = { index: number; seconds: number }

const lengthOf = (track: PlayerTrack | undefined) => Math.max(0, track?.duration || 0)

/** The place so many seconds later or earlier, across tracks. It never leaves a track of unknown length. */
export function placeAfter(tracks: PlayerTrack[], { index, seconds }: Place, by: number): Place {
  let at = seconds + by
  while (at < 0 && lengthOf(tracks[index - 1])) at += lengthOf(tracks[--index])
  while (tracks[index + 1] && lengthOf(tracks[index]) && at >= lengthOf(tracks[index]))
    at -= lengthOf(tracks[index++])
  return { index, seconds: Math.max(0, at) }
}

/** Seconds. A shorter pause belongs to the sentence before it. */
const LONG_PAUSE = 1.5
/** The second at which a sentence is over. `clips` are those of its track, in order. */
export function endOfClip(clips: readonly Clip[], index: number): number {
  const { end = Infinity } = clips[index]!
  const next = clips[index + 1]?.start ?? Infinity
  return next < end + LONG_PAUSE ? next : end
}
/** The sentence being spoken: none while the audio says something that isn't in the text, such as credits. */
export function spokenClip(clips: readonly Clip[], seconds: number): Clip | null {
  const index = clips.findLastIndex(({ start }) => start <= seconds)
  return index >= 0 && seconds < endOfClip(clips, index) ? clips[index]! : null
}

/**
 * The locator to store: in a readaloud the sentence that is heard, else the second. An audiobook can have sentences
 * too, but they belong to another book.
 */
export function recordedLocator(
  tracks: PlayerTrack[],
  { index, seconds }: Place,
  clip: Clip | null,
): Locator {
  const { format, relativeUri } = tracks[index]!
  const sentence = format === 'readaloud' ? clip?.locator : undefined
  return sentence ?? audioLocatorAtTrackTime(tracks, relativeUri, seconds)!
}
