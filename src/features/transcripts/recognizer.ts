import { isAnyOf, type ListenerEffectAPI } from '@reduxjs/toolkit'
import { getPreferences } from '#app/database/preferences.ts'
import { type PlaybackSnapshot, getPlaybackSnapshot } from '#app/core/native/storyteller.ts'
import {
  audioPositionChanged,
  audioSeeked,
  audioTrackChanged,
  isPlayingChanged,
} from '#app/features/playback/bookshelf-slice.ts'
import { linkedReadalongNative, type SpeechRecognition } from '#app/platform/speech/recognition.ts'
import { IS_ANDROID } from '#app/platform/system.ts'
import { startAppListening } from '#app/store/listening.ts'
import type { AppDispatch, RootState } from '#app/store/types.ts'

export type ListenerApi = ListenerEffectAPI<RootState, AppDispatch>

/** Null where the device can't recognise speech. */
export const deviceRecognizer = (): SpeechRecognition | null => (IS_ANDROID ? null : linkedReadalongNative)

export const isRecognitionSupported = async (speech: SpeechRecognition | null): Promise<boolean> =>
  (await speech?.isSupported(null).catch(() => false)) ?? false

/** "Ask" counts as no: nobody is asked about a fetch in the background. */
export const streamFetchAllowsCellular = async (): Promise<boolean> =>
  (await getPreferences()).network.cellularStreaming === 'allow'

export const isPlaybackChange = isAnyOf(audioSeeked, audioTrackChanged, isPlayingChanged)

/**
 * What the recognizer answers, or null once the listener has gone to another place, which comes first. `isServed` tells
 * whether the recognizer was asked for the minute that is heard. It finishes what it has begun, and keeps it.
 */
export async function unlessListenerMoves<T>(
  answer: Promise<T>,
  isServed: (now: PlaybackSnapshot) => boolean,
): Promise<T | null> {
  const { promise: moved, resolve } = Promise.withResolvers<null>()
  const stopListening = startAppListening({
    matcher: isAnyOf(audioSeeked, audioTrackChanged, audioPositionChanged),
    async effect(action) {
      if (audioSeeked.match(action) || !isServed(await getPlaybackSnapshot())) resolve(null)
    },
  })
  try {
    if (!isServed(await getPlaybackSnapshot())) return null
    return await Promise.race([answer, moved])
  } finally {
    stopListening()
  }
}
