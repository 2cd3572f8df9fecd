import { createSlice } from '@reduxjs/toolkit'
import type { BookFormat } from '#app/database/schema.ts'

type BookshelfState = {
  /** The book that is open, whether it's read or heard. */
  currentlyPlayingBookUuid: string | null
  currentlyPlayingFormat: BookFormat | null
}
const initialState: BookshelfState = { currentlyPlayingBookUuid: null, currentlyPlayingFormat: null }

export const bookshelfSlice = createSlice({ name: 'bookshelf', initialState, reducers: {} })
