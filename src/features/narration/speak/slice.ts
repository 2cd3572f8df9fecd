import { createAction, createSlice, isAnyOf, type PayloadAction } from '@reduxjs/toolkit'
import { clamp } from 'es-toolkit/math'
import type { Locator } from '#app/lib/publication/locator.ts'
import { bookLocatorChanged, bookmarkPressed, navItemPressed } from '#app/store/actions.ts'

/** An ebook that a voice of the device reads aloud. */
export type SpeakState = {
  bookUuid: string | null
  status: 'idle' | 'preparing' | 'playing' | 'paused' | 'error'
  /** The sentence being spoken. */
  locator: Locator | null
  voiceName: string | null
  rate: number
  error: string | null
  /** Where the user has gone in the text while the voice was paused. It goes on there. */
  nextPlace: Locator | null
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
  nextPlace: null,
  selection: null,
  firstSpoken: null,
}

export const SPEAK_RATE_MIN = 0.5
export const SPEAK_RATE_MAX = 2
export const clampSpeakRate = (rate: number): number =>
  Number.isFinite(rate) ? clamp(Math.round(rate * 20) / 20, SPEAK_RATE_MIN, SPEAK_RATE_MAX) : 1

const isReaderMove = isAnyOf(navItemPressed, bookmarkPressed, bookLocatorChanged)
/** Turning a page, or following the voice, isn't a jump. */
export const isReaderJump = (action: unknown): action is ReturnType<typeof navItemPressed> =>
  isReaderMove(action) && !(bookLocatorChanged.match(action) && !action.payload.chosen)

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
    /** The sentence is begun anew with other voices or words, after a pause. */
    speakSettingsChanged(state) {
      if (state.status === 'paused') state.nextPlace ??= state.locator
    },
    speakFailed(state, { payload }: PayloadAction<{ message: string }>) {
      if (state.status === 'idle') return
      state.status = 'error'
      state.error = payload.message
      state.locator = null
    },
    speakStopped: () => initialSpeakState,
  },
  extraReducers: (builder) =>
    builder.addMatcher(isReaderJump, (state, { payload: { bookUuid, locator } }) => {
      if (state.bookUuid === bookUuid && state.status === 'paused') state.nextPlace = locator
    }),
})
export const {
  speakRequested,
  speakVoiceChosen,
  speakRateRequested,
  speakSentenceChanged,
  speakPlayingChanged,
  speakSettingsChanged,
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

/** Returns the request with which a paused voice goes on elsewhere, if the user has gone there. */
export const requestAtNextPlace = ({ speak: { bookUuid, nextPlace } }: { speak: SpeakState }) =>
  bookUuid && nextPlace ? speakRequested({ bookUuid, locator: nextPlace }) : null

/** Whether a voice has just paused or ended. It can have read on after the reader was closed. */
export const hasVoicePaused = (now: { speak: SpeakState }, before: { speak: SpeakState }): boolean =>
  before.speak.status === 'playing' && now.speak.status !== 'playing'

export const selectSpeak = ({ speak }: { speak: SpeakState }): SpeakState => speak
export const selectSpeakHighlight = ({ speak }: { speak: SpeakState }, bookUuid: string): Locator | null =>
  speak.bookUuid === bookUuid && speak.status === 'playing' ? speak.locator : null
