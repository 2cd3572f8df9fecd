import { createSlice, type PayloadAction } from '@reduxjs/toolkit'
import { pick } from 'es-toolkit/object'
import type { BookFormat } from '#app/database/schema.ts'
import { readTabValue } from '#app/platform/storage/tab-storage.ts'

export type SortDirection = 'asc' | 'desc'
export type LibraryState = {
  query: string
  sortBy: string
  sortDirection: SortDirection
  viewMode: string
  formatFilter: BookFormat | null
  /** "all", or a status's name. */
  statusFilter: string
  /** "all", or a download state. */
  downloadFilter: string
  /** A server's uuid. */
  sourceFilter: string | null
  serversNeedingReauth: string[]
  serverSyncErrors: Record<string, { message: string; at: number }>
  serversSyncing: string[]
  /** When the covers of books last changed, so that they are fetched anew. */
  coverBust: Record<string, number>
}

const initialState: LibraryState = {
  query: '',
  sortBy: 'title',
  sortDirection: 'asc',
  viewMode: 'list',
  formatFilter: null,
  statusFilter: 'all',
  downloadFilter: 'all',
  sourceFilter: null,
  serversNeedingReauth: [],
  serverSyncErrors: {},
  serversSyncing: [],
  coverBust: {},
}

/** Dates start with the newest, everything else is sorted from A to Z. */
export const naturalSortDirection = (sortBy: string): SortDirection => (sortBy === 'recent' ? 'desc' : 'asc')

/** How the user has arranged the list of all books. */
export const libraryView = (state: LibraryState) =>
  pick(state, ['sortBy', 'sortDirection', 'formatFilter', 'statusFilter', 'downloadFilter', 'sourceFilter'])
export const LIBRARY_VIEW_KEY = 'library view'

const withUuid = (uuids: string[], uuid: string) => (uuids.includes(uuid) ? uuids : [...uuids, uuid])
const without = (uuids: string[], uuid: string) => uuids.filter((other) => other !== uuid)

/** Holds the search, sort order and filters of the library, and the progress of its servers' syncs. */
export const librarySlice = createSlice({
  name: 'library',
  initialState: () => ({
    ...initialState,
    ...readTabValue<ReturnType<typeof libraryView>>(LIBRARY_VIEW_KEY),
  }),
  reducers: {
    setQuery(state, { payload }: PayloadAction<string>) {
      state.query = payload
    },
    setSortBy(state, { payload }: PayloadAction<string>) {
      if (state.sortBy === payload) state.sortDirection = state.sortDirection === 'asc' ? 'desc' : 'asc'
      else state.sortDirection = naturalSortDirection(payload)
      state.sortBy = payload
    },
    setViewMode(state, { payload }: PayloadAction<string>) {
      state.viewMode = payload
    },
    setFormatFilter(state, { payload }: PayloadAction<BookFormat | null>) {
      state.formatFilter = payload
    },
    setStatusFilter(state, { payload }: PayloadAction<string>) {
      state.statusFilter = payload
    },
    setDownloadFilter(state, { payload }: PayloadAction<string>) {
      state.downloadFilter = payload
    },
    setSourceFilter(state, { payload }: PayloadAction<string | null>) {
      state.sourceFilter = payload
    },
    resetFilters(state) {
      const { formatFilter, statusFilter, downloadFilter, sourceFilter } = initialState
      Object.assign(state, { formatFilter, statusFilter, downloadFilter, sourceFilter })
    },

    markServerNeedsReauth(state, { payload }: PayloadAction<string>) {
      state.serversNeedingReauth = withUuid(state.serversNeedingReauth, payload)
    },
    clearServerReauth(state, { payload }: PayloadAction<string>) {
      state.serversNeedingReauth = without(state.serversNeedingReauth, payload)
    },
    markServerSyncError(state, { payload }: PayloadAction<{ serverUuid: string; message: string }>) {
      state.serverSyncErrors[payload.serverUuid] = { message: payload.message, at: Date.now() }
    },
    clearServerSyncError(state, { payload }: PayloadAction<string>) {
      delete state.serverSyncErrors[payload]
    },
    serverSyncStarted(state, { payload }: PayloadAction<string>) {
      state.serversSyncing = withUuid(state.serversSyncing, payload)
    },
    serverSyncFinished(state, { payload }: PayloadAction<string>) {
      state.serversSyncing = without(state.serversSyncing, payload)
    },
    bustBookCover(state, { payload }: PayloadAction<string>) {
      state.coverBust[payload] = Date.now()
    },
  },
})

export const {
  setQuery,
  setSortBy,
  setViewMode,
  setFormatFilter,
  setStatusFilter,
  setDownloadFilter,
  setSourceFilter,
  resetFilters,
  markServerNeedsReauth,
  clearServerReauth,
  markServerSyncError,
  clearServerSyncError,
  serverSyncStarted,
  serverSyncFinished,
  bustBookCover,
} = librarySlice.actions
