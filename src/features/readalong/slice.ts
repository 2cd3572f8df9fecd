import { createSlice, type PayloadAction } from '@reduxjs/toolkit'
import type { Locator } from '#app/lib/publication/locator.ts'

/** An ebook that follows a separate audiobook, sentence by sentence. */
export type LinkedReadalongState = {
  audioBookUuid: string | null
  ebookBookUuid: string | null
  /** "syncing" until the first clip has reached the player. */
  status: 'idle' | 'syncing' | 'ready'
  /** The sentence that is being spoken. */
  locator: Locator | null
  clipCount: number
  /** The listener chose a sentence that the audio hasn't reached yet. Until it has, readers don't follow the audio. */
  isSearching: boolean
}
const initialLinkedReadalongState: LinkedReadalongState = {
  audioBookUuid: null,
  ebookBookUuid: null,
  status: 'idle',
  locator: null,
  clipCount: 0,
  isSearching: false,
}

export const linkedReadalongSlice = createSlice({
  name: 'linkedReadalong',
  initialState: initialLinkedReadalongState,
  reducers: {
    linkedReadalongStarted: (
      { isSearching },
      { payload }: PayloadAction<{ audioBookUuid: string; ebookBookUuid: string }>,
    ): LinkedReadalongState => ({
      ...initialLinkedReadalongState,
      audioBookUuid: payload.audioBookUuid,
      ebookBookUuid: payload.ebookBookUuid,
      status: 'syncing',
      isSearching,
    }),
    linkedReadalongClipsAdded(state, { payload }: PayloadAction<{ count: number }>) {
      if (state.status === 'idle') return
      state.clipCount += payload.count
      if (state.clipCount > 0) state.status = 'ready'
    },
    linkedReadalongSentenceChanged(state, { payload }: PayloadAction<{ locator: Locator }>) {
      if (state.status !== 'idle') state.locator = payload.locator
    },
    linkedReadalongSentenceCleared(state) {
      state.locator = null
    },
    linkedSearchChanged(state, { payload }: PayloadAction<{ isSearching: boolean }>) {
      state.isSearching = payload.isSearching
    },
    linkedReadalongStopped: () => initialLinkedReadalongState,
  },
})
export const {
  linkedReadalongStarted,
  linkedReadalongClipsAdded,
  linkedReadalongSentenceChanged,
  linkedReadalongSentenceCleared,
  linkedReadalongStopped,
  linkedSearchChanged,
} = linkedReadalongSlice.actions

/** The reader passes the player's playing flag as `enabled`: the sentence is highlighted only while it is spoken. */
export const selectLinkedReadalongHighlight = (
  { linkedReadalong }: { linkedReadalong: LinkedReadalongState },
  ebookUuid: string | null | undefined,
  enabled: boolean,
): Locator | null =>
  enabled && linkedReadalong.status !== 'idle' && linkedReadalong.ebookBookUuid === ebookUuid
    ? linkedReadalong.locator
    : null
