import { createSlice, isAnyOf } from '@reduxjs/toolkit'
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
}
const initialState: TtsState = { bookUuid: null, phase: 'idle', chaptersDone: 0, chaptersTotal: 0 }

export const ttsSlice = createSlice({
  name: 'tts',
  initialState,
  reducers: {},
  extraReducers: (builder) =>
    builder
      .addCase(ttsGenerationProgress, (state, { payload: { bookUuid, chaptersDone, chaptersTotal } }) =>
        bookUuid === state.bookUuid ? { ...state, chaptersDone, chaptersTotal } : state,
      )
      .addCase(ttsGenerationFinished, (state, { payload }) =>
        payload.bookUuid === state.bookUuid ? { ...state, phase: 'idle', bookUuid: null } : state,
      )
      .addCase(ttsGenerationFailed, (state, { payload }) =>
        payload.bookUuid === state.bookUuid ? { ...state, phase: 'error' } : state,
      )
      .addMatcher(isAnyOf(ttsGenerationStarted, ttsStreamRequested), (_, { payload }) => ({
        ...initialState,
        bookUuid: payload.bookUuid,
        phase: 'generating',
      })),
})

export const selectTtsGeneration = ({ tts }: { tts: TtsState }): TtsState => tts
