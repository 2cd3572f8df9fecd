import { isAnyOf, type ListenerEffectAPI } from '@reduxjs/toolkit'
import { getPreferences } from '#app/database/preferences.ts'
import { isPlayingChanged } from '#app/features/playback/bookshelf-slice.ts'
import { linkedReadalongNative, type SpeechRecognition } from '#app/platform/speech/recognition.ts'
import { IS_ANDROID } from '#app/platform/system.ts'
import { playerPositionSeeked, playerTotalPositionSeeked, playerTrackChanged } from '#app/store/actions.ts'
import type { AppDispatch, RootState } from '#app/store/types.ts'

export type ListenerApi = ListenerEffectAPI<RootState, AppDispatch>

/** Null where the device can't recognise speech. */
export const deviceRecognizer = (): SpeechRecognition | null => (IS_ANDROID ? null : linkedReadalongNative)

export const isRecognitionSupported = async (speech: SpeechRecognition | null): Promise<boolean> =>
  (await speech?.isSupported(null).catch(() => false)) ?? false

/** "Ask" counts as no: nobody is asked about a fetch in the background. */
export const streamFetchAllowsCellular = async (): Promise<boolean> =>
  (await getPreferences()).network.cellularStreaming === 'allow'

export const isPlaybackChange = isAnyOf(
  playerPositionSeeked,
  playerTotalPositionSeeked,
  playerTrackChanged,
  isPlayingChanged,
)
