import type { AppDispatch } from '#app/store/types.ts'
import { serverApiCache } from './api-cache.ts'
import type { StorytellerBook } from './book-record.ts'
import { bookPath } from './urls.ts'

type OfServer = { serverUuid: string }
/** `bookUuid` is the server's uuid of the book, not the library's. */
type OfBook = OfServer & { bookUuid: string }
export type StorytellerJob = { uuid: string }
type Merge = OfServer & {
  from: string[]
  update: Record<string, unknown>
  relations: Record<string, unknown>
}

/** Adds a book to its server's cached list, if there is one, and removes others. */
export function patchBookList(
  dispatch: AppDispatch,
  serverUuid: string,
  book: StorytellerBook,
  removed: string[] = [],
): void {
  dispatch(
    serverApi.util.updateQueryData('listBooks', { serverUuid }, (books) => {
      const kept = books.filter(({ uuid }) => !removed.includes(uuid))
      const index = kept.findIndex(({ uuid }) => uuid === book.uuid)
      return index < 0 ? [...kept, book] : kept.with(index, book)
    }),
  )
}

/**
 * Endpoints of Storyteller servers and the hosted service. There are no cache tags: an answer is read again only when a
 * caller forces it. Every book list is imported into the library (`listeners.ts`).
 */
export const serverApi = serverApiCache.injectEndpoints({
  endpoints: (build) => ({
    listBooks: build.query<StorytellerBook[], OfServer>({
      query: ({ serverUuid }) => ({ serverUuid, url: '/books', expects: 'books' }),
      // Comparing two lists of ten thousand books would block the screen
      structuralSharing: false,
    }),
    getBook: build.query<StorytellerBook, OfBook>({
      query: ({ serverUuid, bookUuid }) => ({ serverUuid, url: bookPath(bookUuid), expects: 'book' }),
      async onCacheEntryAdded({ serverUuid }, { cacheDataLoaded, dispatch }) {
        const loaded = await cacheDataLoaded.catch(() => null)
        if (!loaded) return
        patchBookList(dispatch, serverUuid, loaded.data)
        await (await import('./adopt-books.ts')).adoptServerBookQuietly(loaded.data, serverUuid, dispatch)
      },
    }),
    mergeBooks: build.mutation<StorytellerBook, Merge>({
      query: ({ serverUuid, ...body }) => ({
        serverUuid,
        url: '/books/merge',
        method: 'POST',
        body,
        expects: 'book',
      }),
      async onQueryStarted({ serverUuid, from }, { queryFulfilled, dispatch }) {
        const merged = await queryFulfilled.catch(() => null)
        if (!merged) return
        const mergedAway = from.filter((uuid) => uuid !== merged.data.uuid)
        patchBookList(dispatch, serverUuid, merged.data, mergedAway)
        const { adoptServerBookQuietly } = await import('./adopt-books.ts')
        await adoptServerBookQuietly(merged.data, serverUuid, dispatch, mergedAway)
      },
    }),

    getMaxUploadChunkSize: build.query<{ maxUploadChunkSize: number | null }, OfServer>({
      query: ({ serverUuid }) => ({ serverUuid, url: '/settings/maxUploadChunkSize' }),
    }),
    getCurrentUser: build.query<unknown, OfServer>({
      query: ({ serverUuid }) => ({ serverUuid, url: '/user' }),
      keepUnusedDataFor: 0,
    }),

    /** Starts making the readaloud on the server. */
    processBook: build.mutation<unknown, OfBook & { restart?: boolean | string }>({
      query: ({ serverUuid, bookUuid, restart }) => ({
        serverUuid,
        url: `${bookPath(bookUuid)}/process${restart ? `?restart=${encodeURIComponent(restart)}` : ''}`,
        method: 'POST',
      }),
    }),
    cancelProcessing: build.mutation<unknown, OfBook>({
      query: ({ serverUuid, bookUuid }) => ({
        serverUuid,
        url: `${bookPath(bookUuid)}/process`,
        method: 'DELETE',
      }),
    }),
    listBookJobs: build.query<StorytellerJob[], OfBook>({
      query: ({ serverUuid, bookUuid }) => ({
        serverUuid,
        url: `/jobs?bookUuid=${encodeURIComponent(bookUuid)}&type=active`,
      }),
      keepUnusedDataFor: 0,
    }),
    listActiveJobs: build.query<StorytellerJob[], OfServer>({
      query: ({ serverUuid }) => ({ serverUuid, url: '/jobs?type=active' }),
      keepUnusedDataFor: 0,
    }),
    jobAction: build.mutation<unknown, OfServer & { jobUuid: string; action: 'pause' | 'resume' }>({
      query: ({ serverUuid, jobUuid, action }) => ({
        serverUuid,
        url: `/jobs/${encodeURIComponent(jobUuid)}`,
        method: 'PATCH',
        body: { action },
      }),
    }),
    /** The first job goes to the front of the queue. */
    reorderJobs: build.mutation<unknown, OfServer & { order: string[] }>({
      query: ({ serverUuid, order }) => ({ serverUuid, url: '/jobs', method: 'PATCH', body: { order } }),
    }),

    listStatuses: build.query<{ uuid: string; name: string }[], OfServer>({
      query: ({ serverUuid }) => ({ serverUuid, url: '/statuses' }),
    }),
    updateStatus: build.mutation<unknown, OfBook & { statusUuid: string }>({
      query: ({ serverUuid, bookUuid, statusUuid }) => ({
        serverUuid,
        url: `${bookPath(bookUuid)}/status`,
        method: 'PUT',
        body: { status: statusUuid },
      }),
    }),
  }),
})

export const {
  useListBooksQuery,
  useLazyGetBookQuery,
  useGetMaxUploadChunkSizeQuery,
  useProcessBookMutation,
  useCancelProcessingMutation,
  useListBookJobsQuery,
} = serverApi
