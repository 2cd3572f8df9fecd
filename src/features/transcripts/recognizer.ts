import { isAnyOf, type ListenerEffectAPI } from '@reduxjs/toolkit'
import { type PlaybackSnapshot, getPlaybackSnapshot } from '#app/core/native/native-player.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { registerAndroidStreamAuth } from '#app/features/playback/open/stream-auth.ts'
import {
  audioPositionChanged,
  audioSeeked,
  audioTrackChanged,
  isPlayingChanged,
} from '#app/features/playback/playback-slice.ts'
import { checkServerNow } from '#app/features/sources/health/connection-endpoints.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import type { SpeechRecognition } from '#app/platform/speech/recognition.ts'
import { onAction } from '#app/store/listening.ts'
import type { AppDispatch, RootState } from '#app/store/types.ts'
import { transcriptFailureCode } from './failures.ts'

export type ListenerApi = ListenerEffectAPI<RootState, AppDispatch>

export const isRecognitionSupported = async (speech: SpeechRecognition | null): Promise<boolean> =>
  (await speech?.isSupported(null).catch(() => false)) ?? false

/** The setting "Ask" counts as no, because nobody can be asked during a download in the background. */
export const streamFetchAllowsCellular = async (): Promise<boolean> =>
  (await getPreferences()).network.cellularStreaming === 'allow'

/**
 * Asks the recognizer for a part of this track. A server refuses a stream after it has replaced the token: this gets the
 * new one, as the player does at its next file, and asks once more.
 */
export async function askSignedIn<T>(
  { dispatch }: Pick<ListenerApi, 'dispatch'>,
  track: PlayerTrack,
  ask: () => Promise<T>,
): Promise<T> {
  try {
    return await ask()
  } catch (error) {
    if (!track.streamAuth || transcriptFailureCode(error) !== 'LR_STREAM_HTTP') throw error
    await checkServerNow(track.streamAuth.serverUuid, dispatch)
    await registerAndroidStreamAuth([track])
    return ask()
  }
}

export const isPlaybackChange = isAnyOf(audioSeeked, audioTrackChanged, isPlayingChanged)

/**
 * Returns the recognizer's answer, or null when the listener has moved elsewhere, so that the new position is
 * recognised first. `isServed` tells whether the current minute has been requested. The recognizer finishes and saves
 * what it has begun.
 */
export async function unlessListenerMoves<T>(
  answer: Promise<T>,
  isServed: (now: PlaybackSnapshot) => boolean,
): Promise<T | null> {
  const { promise: moved, resolve } = Promise.withResolvers<null>()
  const stopListening = onAction(
    isAnyOf(audioSeeked, audioTrackChanged, audioPositionChanged),
    async (action) => {
      if (audioSeeked.match(action) || !isServed(await getPlaybackSnapshot())) resolve(null)
    },
  )
  try {
    if (!isServed(await getPlaybackSnapshot())) return null
    return await Promise.race([answer, moved])
  } finally {
    stopListening()
  }
}
