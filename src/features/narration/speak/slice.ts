import { createAction, createSlice, type PayloadAction } from '@reduxjs/toolkit'
import { clamp } from 'es-toolkit/math'
import type { Locator } from '#app/lib/publication/locator.ts'

/** An ebook that a voice of the device reads aloud. */
export type SpeakState = {
  bookUuid: string | null
  status: 'idle' | 'preparing' | 'playing' | 'paused' | 'error'
  /** The sentence being spoken. */
  locator: Locator | null
  voiceName: string | null
  rate: number
  error: string | null
  /** The selection at which the session started, if there was one. */
  selection: Locator | null
  firstSpoken: Locator | null
}
const initialSpeakState: SpeakState = {
  bookUuid: null,
  status: 'idle',
  locator: null,
  voiceName: null,
  rate: 1,
  error: null,
  selection: null,
  firstSpoken: null,
}

export const SPEAK_RATE_MIN = 0.5
export const SPEAK_RATE_MAX = 2
export const clampSpeakRate = (rate: number): number =>
  Number.isFinite(rate) ? clamp(Math.round(rate * 20) / 20, SPEAK_RATE_MIN, SPEAK_RATE_MAX) : 1

const isOver = ({ status }: SpeakState) => status === 'idle' || status === 'error'

export const speakSlice = createSlice({
  name: 'speak',
  initialState: initialSpeakState,
  reducers: {
    speakRequested: (
      _state,
      { payload }: PayloadAction<{ bookUuid: string; locator: Locator; fromSelection?: boolean }>,
    ): SpeakState => ({
      ...initialSpeakState,
      bookUuid: payload.bookUuid,
      status: 'preparing',
      selection: payload.fromSelection ? payload.locator : null,
    }),
    speakVoiceChosen(state, { payload }: PayloadAction<{ voiceName: string | null; rate?: number }>) {
      if (state.status === 'idle') return
      state.voiceName = payload.voiceName
      state.rate = payload.rate ?? state.rate
    },
    speakRateRequested(state, { payload }: PayloadAction<{ rate: number }>) {
      state.rate = clampSpeakRate(payload.rate)
    },
    speakSentenceChanged(state, { payload }: PayloadAction<{ locator: Locator }>) {
      if (isOver(state)) return
      state.locator = payload.locator
      state.firstSpoken ??= payload.locator
      if (state.status === 'preparing') state.status = 'playing'
    },
    speakPlayingChanged(state, { payload: { playing } }: PayloadAction<{ playing: boolean }>) {
      if (isOver(state) || (playing && state.status === 'preparing')) return
      state.status = playing ? 'playing' : 'paused'
    },
    speakFailed(state, { payload }: PayloadAction<{ message: string }>) {
      if (state.status === 'idle') return
      state.status = 'error'
      state.error = payload.message
      state.locator = null
    },
    speakStopped: () => initialSpeakState,
  },
})
export const {
  speakRequested,
  speakVoiceChosen,
  speakRateRequested,
  speakSentenceChanged,
  speakPlayingChanged,
  speakFailed,
  speakStopped,
} = speakSlice.actions

export const playFromHereRequested = createAction<{
  bookUuid: string
  locator: Locator
  fraction: number | null
  targets: { readaloudUuid: string | null; audiobookUuid: string | null }
}>('speak/playFromHereRequested')
export const speakPauseRequested = createAction('speak/speakPauseRequested')
export const speakResumeRequested = createAction('speak/speakResumeRequested')
export const speakSkipRequested = createAction<{ delta: number }>('speak/speakSkipRequested')
export const speakStopRequested = createAction('speak/speakStopRequested')

export const selectSpeak = ({ speak }: { speak: SpeakState }): SpeakState => speak
export const selectSpeakHighlight = ({ speak }: { speak: SpeakState }, bookUuid: string): Locator | null =>
  speak.bookUuid === bookUuid && speak.status === 'playing' ? speak.locator : null
