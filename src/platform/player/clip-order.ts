import type { Clip } from '#app/lib/publication/manifests.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'

export type Moment = { relativeUri: string; seconds: number }
export type Narration = {
  /** Those with sound, as the book orders them. */
  clips: Clip[]
  tracks: Pick<PlayerTrack, 'relativeUri' | 'duration'>[]
  /** Kinds of sentences that the listener doesn't want to hear, as "pagebreak". */
  leftOut: string[]
}

/** Shorter silences are the speaker's breath, or the pause between two files: to cut them would sound hurried. */
const breath = 0.4
const pauseBetweenTracks = 3
/** A report of the position can come that late, at the highest speed. */
const late = 1.2
const atOnce = 0.05

/** Two clips may share some sound: the one that was heard goes on to its end, and a little further. */
export const goesOn = (clip: Clip, { relativeUri, seconds }: Moment): boolean =>
  clip.relativeUrl === relativeUri &&
  seconds >= clip.start - atOnce &&
  seconds < (clip.end ?? Infinity) + late

/** Whether the book gives the sentence one of these names. */
export const isOneOf = (kinds: readonly string[], { types = [] }: Clip) =>
  types.some((type) => kinds.includes(type))
/** Chapters beside the way are heard only by those who went there. */
const isOnTheWay = (next: Clip, from: Clip) =>
  next.linear !== false || next.textResource === from.textResource

function followsByItself(clip: Clip, next: Clip, tracks: Narration['tracks']): boolean {
  const { end = next.start } = clip
  if (clip.relativeUrl === next.relativeUrl) return next.start > end - atOnce && next.start - end <= breath
  const index = tracks.findIndex(({ relativeUri }) => relativeUri === clip.relativeUrl)
  if (tracks[index + 1]?.relativeUri !== next.relativeUrl) return false
  const rest = clip.end === undefined ? 0 : tracks[index]!.duration - clip.end
  return rest + next.start <= pauseBetweenTracks
}

/**
 * What a book wants to be heard at this moment, if `clip` was begun last. `leap`: the sound has to be taken to the
 * clip's start, as the book's order isn't always that of its sound, and what lies between two clips is no part of it.
 * Null once only such remains that is left out.
 */
export function clipInOrder(
  { clips, tracks, leftOut }: Narration,
  clip: Clip,
  now: Moment,
): { clip?: Clip; leap: boolean } | null {
  for (let index = clips.indexOf(clip); ;) {
    const here = clips[index]
    if (!here) return { clip, leap: false }
    const unwanted = isOneOf(leftOut, here)
    if (!unwanted && now.seconds < (here.end ?? Infinity) - atOnce / 2) return { clip: here, leap: false }
    const following = clips.findIndex(
      (one, at) => at > index && !isOneOf(leftOut, one) && isOnTheWay(one, here),
    )
    const next = clips[following]
    if (!next) return unwanted || clips[index + 1] ? null : { clip: here, leap: false }
    if (unwanted || following > index + 1 || !followsByItself(here, next, tracks))
      return { clip: next, leap: true }
    // until it begins, the one before stays lit
    if (next.relativeUrl !== now.relativeUri || now.seconds < next.start - atOnce / 2)
      return { clip: here, leap: false }
    index = following
  }
}
