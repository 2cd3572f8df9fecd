import { createAction, createSelector, createSlice, type PayloadAction } from '@reduxjs/toolkit'
import { isEqual } from 'es-toolkit/predicate'
import type { TranscriptWord } from '#app/platform/speech/recognition.ts'
import { cutSentences, mergeWords } from './sentences.ts'

/** The transcript panel of the audiobook that is playing. */
export type TranscriptState = {
  audioBookUuid: string | null
  open: boolean
  status: 'idle' | 'transcribing' | 'ready' | 'unavailable' | 'failed'
  /** Why it stopped or is unavailable. */
  reason: string | null
  /** By track key, sorted by start. */
  words: Record<string, TranscriptWord[]>
}
const initialTranscriptState: TranscriptState = {
  audioBookUuid: null,
  open: false,
  status: 'idle',
  reason: null,
  words: {},
}

type OfAudiobook = { audioBookUuid: string }
type TrackWords = PayloadAction<{ trackKey: string; words: TranscriptWord[] }>

export const transcriptSlice = createSlice({
  name: 'transcript',
  initialState: initialTranscriptState,
  reducers: {
    transcriptOpened: (
      state,
      { payload: { audioBookUuid } }: PayloadAction<OfAudiobook>,
    ): TranscriptState => ({
      audioBookUuid,
      open: true,
      status: 'transcribing',
      reason: null,
      words: audioBookUuid === state.audioBookUuid ? state.words : {},
    }),
    transcriptClosed(state) {
      state.open = false
      if (state.status === 'transcribing') state.status = 'ready'
    },
    transcriptWordsStored(state, { payload: { trackKey, words } }: TrackWords) {
      state.words[trackKey] = mergeWords(state.words[trackKey] ?? [], words)
    },
    transcriptTrackReplaced(state, { payload: { trackKey, words } }: TrackWords) {
      state.words[trackKey] = words
    },
    transcriptWindowDone(state) {
      if (state.status === 'transcribing') state.status = 'ready'
    },
    transcriptWorking(state) {
      if (!state.open) return
      state.status = 'transcribing'
      state.reason = null
    },
    transcriptUnavailable(
      state,
      { payload }: PayloadAction<{ status: 'unavailable' | 'failed'; reason: string }>,
    ) {
      state.status = payload.status
      state.reason = payload.reason
    },
  },
  extraReducers: (builder) =>
    builder.addCase(bookTranscriptForgotten, (state, { payload }) => {
      if (payload.audioBookUuid === state.audioBookUuid) state.words = {}
    }),
})
export const {
  transcriptOpened,
  transcriptClosed,
  transcriptWordsStored,
  transcriptTrackReplaced,
  transcriptWindowDone,
  transcriptWorking,
  transcriptUnavailable,
} = transcriptSlice.actions

export const selectTranscriptSentences = createSelector(
  [
    ({ transcript }: { transcript: TranscriptState }) => transcript.words,
    (_, trackKey: string | null) => trackKey,
  ],
  (words, trackKey) => (trackKey ? cutSentences(words[trackKey] ?? [], trackKey) : []),
)

/** `stored` and `total` count chunks. The status is null for a book without a transcript record. */
export type BookTranscriptView = {
  status: 'QUEUED' | 'RUNNING' | 'COMPLETE' | 'FAILED' | null
  stored: number
  total: number
}
type BookTranscriptState = { byBook: Record<string, BookTranscriptView> }
const initialBookTranscriptState: BookTranscriptState = { byBook: {} }

export const bookTranscriptSlice = createSlice({
  name: 'bookTranscript',
  initialState: initialBookTranscriptState,
  reducers: {
    bookTranscriptViewLoaded(state, { payload }: PayloadAction<OfAudiobook & BookTranscriptView>) {
      const { audioBookUuid, status, stored, total } = payload
      const view = { status, stored, total }
      // Progress is reported periodically: an unchanged report must not cause a render
      if (!isEqual({ ...state.byBook[audioBookUuid] }, view)) state.byBook[audioBookUuid] = view
    },
    bookTranscriptForgotten(state, { payload }: PayloadAction<OfAudiobook>) {
      delete state.byBook[payload.audioBookUuid]
    },
  },
})
export const { bookTranscriptViewLoaded, bookTranscriptForgotten } = bookTranscriptSlice.actions
export const bookTranscriptRequested = createAction<OfAudiobook>('bookTranscript/bookTranscriptRequested')
export const savedTranscriptMoreWanted = createAction<{ trackKey: string; direction: 'before' | 'after' }>(
  'bookTranscript/savedTranscriptMoreWanted',
)

export const selectBookTranscriptView = (
  { bookTranscript }: { bookTranscript: BookTranscriptState },
  audioBookUuid: string | null | undefined,
): BookTranscriptView | null => (audioBookUuid && bookTranscript.byBook[audioBookUuid]) || null
