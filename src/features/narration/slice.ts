import { createSlice, isAnyOf, type PayloadAction } from '@reduxjs/toolkit'
import {
  ttsGenerationFailed,
  ttsGenerationFinished,
  ttsGenerationProgress,
  ttsGenerationStarted,
  ttsStreamRequested,
} from '#app/store/actions.ts'

/** The one book whose narration is being generated. */
export type TtsState = {
  bookUuid: string | null
  phase: 'idle' | 'generating' | 'error'
  chaptersDone: number
  chaptersTotal: number
  /** The book whose job continues once the disk has free space again. */
  waitsForRoom: string | null
}
const initialState: TtsState = {
  bookUuid: null,
  phase: 'idle',
  chaptersDone: 0,
  chaptersTotal: 0,
  waitsForRoom: null,
}

export const ttsSlice = createSlice({
  name: 'tts',
  initialState,
  reducers: {
    narrationWaitsForRoom(state, { payload }: PayloadAction<string>) {
      state.waitsForRoom = payload
    },
  },
  extraReducers: (builder) =>
    builder
      .addCase(ttsGenerationProgress, (state, { payload: { bookUuid, chaptersDone, chaptersTotal } }) =>
        bookUuid === state.bookUuid ? { ...state, chaptersDone, chaptersTotal } : state,
      )
      .addCase(ttsGenerationFinished, (state, { payload }) => {
        if (payload.bookUuid === state.bookUuid) Object.assign(state, { phase: 'idle', bookUuid: null })
        if (payload.bookUuid === state.waitsForRoom) state.waitsForRoom = null
      })
      .addCase(ttsGenerationFailed, (state, { payload }) =>
        payload.bookUuid === state.bookUuid ? { ...state, phase: 'error' } : state,
      )
      .addMatcher(isAnyOf(ttsGenerationStarted, ttsStreamRequested), (_, { payload }) => ({
        ...initialState,
        bookUuid: payload.bookUuid,
        phase: 'generating',
      })),
})

export const { narrationWaitsForRoom } = ttsSlice.actions
export const selectTtsGeneration = ({ tts }: { tts: TtsState }): TtsState => tts
