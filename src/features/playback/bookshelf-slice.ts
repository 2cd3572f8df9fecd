import { createSlice, type PayloadAction } from '@reduxjs/toolkit'
import type { BookFormat } from '#app/database/schema.ts'

type BookshelfState = {
  /** The book that is open, whether it's read or heard. */
  currentlyPlayingBookUuid: string | null
  currentlyPlayingFormat: BookFormat | null
  isPlaying: boolean
}
const initialState: BookshelfState = {
  currentlyPlayingBookUuid: null,
  currentlyPlayingFormat: null,
  isPlaying: false,
}

export const bookshelfSlice = createSlice({
  name: 'bookshelf',
  initialState,
  reducers: {
    /** The player says so: asking for sound isn't hearing it. */
    isPlayingChanged(state, { payload }: PayloadAction<{ isPlaying: boolean }>) {
      state.isPlaying = payload.isPlaying
    },
  },
})
export const { isPlayingChanged } = bookshelfSlice.actions
