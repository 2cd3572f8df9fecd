import type { Clip } from '#app/lib/publication/manifests.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import type { PlaybackTrouble } from '#app/platform/player/errors.ts'

/** The events of the reader and the player, except those that are component properties. */
export type NativeEvents = {
  /** Sent at least twice a second during playback. Here and below, seconds are those of the current track. */
  positionChanged: { position: number }
  /** Sent when the player or the user changed the track. */
  trackChanged: { track: PlayerTrack; position: number }
  isPlayingChanged: { isPlaying: boolean }
  /** Sent at each pause, also while nothing plays: it revokes a start that is being prepared. */
  pauseRequested: undefined
  bufferingChanged: { isBuffering: boolean }
  /** The second up to which the audio is loaded. */
  bufferedPositionChanged: { position: number }
  chapterChanged: { chapterIndex: number; chapterTitle: string; startTime: number; endTime: number }
  /** The sentence that is being spoken. */
  clipChanged: Clip
  /** The audio says something that isn't in the text, or pauses for longer than between two sentences. */
  clipEnded: undefined
  seeked: { position: number }
  /** The last track has ended. */
  playbackEnded: undefined
  /** Why there is no sound, as a text for the listener. */
  playbackFailed: PlaybackTrouble
  /** Only for players with sleep timers of their own: this one sends neither. */
  sleepTimerExpired: undefined
  sleepTimerCommand: { action: string; value?: number }
  'storyteller:keydown': { keyCode: number }
  /** The book's files may have changed, so what was made of them is outdated. */
  publicationClosed: { bookUuid: string }
  /** A chapter's file was replaced while its book may be on screen. */
  chapterRewritten: { bookUuid: string; href: string; newFiles: string[] }
  /** Diagnostics of the reader view, once they are switched on. */
  voduroDiag: { event: string; detail?: unknown }
}

const listeners = new Map<string, Set<(record: never) => void>>()

export const emitNativeEvent = <E extends keyof NativeEvents>(event: E, record: NativeEvents[E]): void =>
  listeners.get(event)?.forEach((listener) => listener(record as never))

export function onNativeEvent<E extends keyof NativeEvents>(
  event: E,
  listener: (record: NativeEvents[E]) => void,
) {
  const heard = listeners.get(event) ?? new Set()
  listeners.set(event, heard.add(listener))
  return { remove: () => void heard.delete(listener) }
}
