import { getCreator } from '#app/database/books/creators.ts'
import { getLibraryServerUuids } from '#app/database/books/lookups.ts'
import { getSeries, getTag } from '#app/database/books/series-and-tags.ts'
import {
  getAuthorSummaries,
  getLibraryCatalogStats,
  getListBookCounts,
  getSeriesMembershipsForBooks,
  type SeriesMembership,
} from '#app/database/entries/counts.ts'
import {
  getBooksInAnyList,
  getBooksOnList,
  getBooksWithStatus,
  getNarrationJobBooks,
  getPodcastBooks,
  getSerialBooks,
} from '#app/database/entries/entry-lists.ts'
import { getRecentlyEngagedBooks } from '#app/database/entries/library-entries.ts'
import type { LibraryFilter } from '#app/database/entries/library-filter.ts'
import {
  getLibraryBookCount,
  getLibraryBookIndex,
  type LibraryIndexRow,
} from '#app/database/entries/library-index.ts'
import { searchLibraryBookIndex } from '#app/database/entries/search.ts'
import {
  getLibraryListeningSeconds,
  getListeningSecondsByUuids,
} from '#app/database/shelves/listening-time.ts'
import {
  getSessionAuthors,
  listReadingSessionsForBook,
  listReadingSessionsSince,
} from '#app/database/shelves/reading-sessions.ts'
import { getLibrarySnapshotRows } from '#app/database/shelves/snapshot-rows.ts'
import { getLibraryStatsSource } from '#app/database/shelves/statistics-source.ts'
import { attempt } from '#app/store/attempts.ts'
import { READING_STATE_TAG } from '#app/store/cache-tags.ts'
import { localApi, type Tag, type TagType } from '#app/store/local-api.ts'
import { bookRecordEndpoints } from './book-endpoints.ts'
import { FIRST_WINDOW } from './book-window.ts'

/** Tags for queries that don't depend on a status or a reading position. */
const CATALOG_TAGS: Tag[] = ['Books']
/** A finished download adds its book to the lists of downloads and of a catalog's books. */
const tagsOfFilter = (filter: LibraryFilter | void): Tag[] => [
  ...((filter?.status ?? 'all') === 'all' ? CATALOG_TAGS : [READING_STATE_TAG]),
  'Downloads',
]

/** Queries over the whole library. All of them are invalidated when books change. */
export const libraryReadEndpoints = localApi.injectEndpoints({
  endpoints(build) {
    const read = <Result>(load: () => Promise<Result>, providesTags: Tag[] = [READING_STATE_TAG]) =>
      build.query<Result, void>({ queryFn: () => attempt(load), providesTags })
    const readFor = <Args, Result>(
      load: (args: Args) => Promise<Result>,
      providesTags: Tag[] = [READING_STATE_TAG],
    ) => build.query<Result, Args>({ queryFn: (args) => attempt(() => load(args)), providesTags })
    /** Fails when the record doesn't exist. */
    const readOne = <Row>(type: TagType, load: (uuid: string) => Promise<Row>) =>
      build.query<Row, { uuid: string }>({
        queryFn: ({ uuid }) => attempt(() => load(uuid)),
        providesTags: (row, _error, { uuid }) => (row ? [{ type, id: uuid }] : []),
      })
    return {
      listRecentlyEngagedBooks: read(() => getRecentlyEngagedBooks()),
      listBooksInAnyList: read(getBooksInAnyList),
      listBooksOnList: readFor(({ listUuid }: { listUuid: string }) => getBooksOnList(listUuid)),
      listBooksWithStatus: readFor(({ statusName }: { statusName: string }) =>
        getBooksWithStatus(statusName),
      ),
      listSerialBooks: read(getSerialBooks),
      listPodcastBooks: read(getPodcastBooks),
      listNarrationJobBooks: read(getNarrationJobBooks),
      listAuthorSummaries: read(getAuthorSummaries, CATALOG_TAGS),
      getSeriesMembershipsForBooks: build.query<SeriesMembership[], { uuids: readonly string[] }>({
        queryFn: ({ uuids }) => attempt(() => getSeriesMembershipsForBooks(uuids)),
        providesTags: CATALOG_TAGS,
        keepUnusedDataFor: 30,
      }),

      /**
       * Sorts search results by relevance, everything else as the filter says. `withFirstRows` also caches the first
       * page of `useWindowedBooks`, so that the list appears filled and not as skeletons.
       */
      listLibraryBookIndex: build.query<LibraryIndexRow[], LibraryFilter & { withFirstRows?: boolean }>({
        queryFn: ({ terms = [], withFirstRows, ...filter }, { dispatch }) =>
          attempt(async () => {
            const index = await (terms.length
              ? searchLibraryBookIndex(terms, filter)
              : getLibraryBookIndex(filter))
            const uuids = index.slice(0, FIRST_WINDOW.end).map(({ uuid }) => uuid)
            if (withFirstRows && uuids.length)
              await dispatch(
                bookRecordEndpoints.endpoints.getBooksByUuids.initiate({ uuids }, { subscribe: false }),
              )
            return index
          }),
        providesTags: (_index, _error, filter) => tagsOfFilter(filter),
      }),
      getLibraryBookCount: build.query<number, LibraryFilter | void>({
        queryFn: (filter) => attempt(() => getLibraryBookCount(filter ?? {})),
        providesTags: (_count, _error, filter) => tagsOfFilter(filter),
      }),
      getListBookCounts: read(
        async (): Promise<Record<string, number>> => Object.fromEntries(await getListBookCounts()),
        CATALOG_TAGS,
      ),
      listLibraryServerUuids: read(getLibraryServerUuids, CATALOG_TAGS),
      getLibraryCatalogStats: read(getLibraryCatalogStats, []),
      getLibraryListeningSeconds: read(getLibraryListeningSeconds),

      listLibrarySnapshotBooks: read(() => getLibrarySnapshotRows()),
      getListeningSeconds: readFor(
        async ({ uuids }: { uuids: readonly string[] }): Promise<Record<string, number>> =>
          Object.fromEntries(await getListeningSecondsByUuids(uuids)),
        [{ type: 'Books', id: 'LIST' }, READING_STATE_TAG],
      ),
      // Without tags: too large to read again after every change. The statistics screen refreshes it itself
      getLibraryStatsSource: read(getLibraryStatsSource, []),

      // Reading sessions don't depend on the library, so changes there don't invalidate them
      listReadingSessions: readFor(
        ({ sinceEpochMs }: { sinceEpochMs: number }) => listReadingSessionsSince(sinceEpochMs),
        [],
      ),
      listBookReadingSessions: readFor(({ uuid }: { uuid: string }) => listReadingSessionsForBook(uuid), []),
      getSessionAuthors: readFor(({ limit }: { limit: number }) => getSessionAuthors(limit), []),

      getCreator: readOne('Creators', getCreator),
      getSeries: readOne('Series', getSeries),
      getTag: readOne('Tags', getTag),
    }
  },
})

export const {
  useListRecentlyEngagedBooksQuery,
  useListBooksInAnyListQuery,
  useListSerialBooksQuery,
  useListPodcastBooksQuery,
  useListNarrationJobBooksQuery,
  useListAuthorSummariesQuery,
  useGetSeriesMembershipsForBooksQuery,
  useListLibraryBookIndexQuery,
  useGetLibraryBookCountQuery,
  useGetListBookCountsQuery,
  useListLibraryServerUuidsQuery,
  useGetLibraryCatalogStatsQuery,
  useGetLibraryListeningSecondsQuery,
  useListLibrarySnapshotBooksQuery,
  useGetListeningSecondsQuery,
  useGetLibraryStatsSourceQuery,
  useListReadingSessionsQuery,
  useListBookReadingSessionsQuery,
  useGetSessionAuthorsQuery,
  useGetCreatorQuery,
  useGetSeriesQuery,
  useGetTagQuery,
} = libraryReadEndpoints
