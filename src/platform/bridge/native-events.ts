import type { Clip } from '#app/lib/publication/manifests.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import type { PlaybackTrouble } from '#app/platform/player/errors.ts'

/** What the reader view and the player tell the app, apart from their own properties: one line for each event. */
export type NativeEvents = {
  /** Twice a second or more while it plays. Seconds are those of the current track, here and below. */
  positionChanged: { position: number }
  /** By itself or on request. */
  trackChanged: { track: PlayerTrack; position: number }
  isPlayingChanged: { isPlaying: boolean }
  bufferingChanged: { isBuffering: boolean }
  /** How far the sound is there. */
  bufferedPositionChanged: { position: number }
  chapterChanged: { chapterIndex: number; chapterTitle: string; startTime: number; endTime: number }
  /** The sentence that is spoken. */
  clipChanged: Clip
  seeked: { position: number }
  /** The last track is over. */
  playbackEnded: undefined
  /** Why there is no sound, for the listener to read. */
  playbackFailed: PlaybackTrouble
  /** For players that run sleep timers of their own, and system controls that set them: none here. */
  sleepTimerExpired: undefined
  sleepTimerCommand: { action: string; value?: number }
  'storyteller:keydown': { keyCode: number }
  /** A chapter's file was replaced while its book may be on screen. */
  chapterRewritten: { bookUuid: string; href: string; newFiles: string[] }
  /** The reader view's own trail, once it was switched on. */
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
