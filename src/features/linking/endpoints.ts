import { type BookLinkState, getBookLinkState } from '#app/database/links/book-link-state.ts'
import { linkBooks, setPinnedPrimary, setPreferredCopy, unlinkBook } from '#app/database/links/link-groups.ts'
import { vetoPairByKeys } from '#app/database/links/link-vetoes.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { attempt, attemptWrite } from '#app/store/attempts.ts'
import { bookTags } from '#app/store/cache-tags.ts'
import { localApi, type Tag } from '#app/store/local-api.ts'

/** The copies whose cached pages a change makes stale. */
type OfMembers = { memberUuids: readonly string[] }

export const bookLinkInvalidations = (bookUuids: readonly string[]): Tag[] => [
  'Books',
  'BookLinks',
  ...bookTags(bookUuids),
]

export const bookLinksEndpoints = localApi.injectEndpoints({
  endpoints: (build) => ({
    getBookLinkState: build.query<BookLinkState, { bookUuid: string }>({
      queryFn: ({ bookUuid }) => attempt(() => getBookLinkState(bookUuid)),
      providesTags: (_result, _error, { bookUuid }) => ['BookLinks', { type: 'BookLinks', id: bookUuid }],
    }),
    linkBooks: build.mutation<{ groupUuid: string }, { bookUuids: readonly string[]; reason?: string }>({
      queryFn: ({ bookUuids, reason = 'Linked by you' }) =>
        attempt(async () => ({
          groupUuid: await linkBooks(bookUuids, { origin: 'manual', reason, confidence: 1 }),
        })),
      invalidatesTags: (_result, _error, { bookUuids }) => bookLinkInvalidations(bookUuids),
    }),
    /** With `veto`, automatic linking never joins the copies again. */
    unlinkBook: build.mutation<
      { dissolved: boolean } | null,
      OfMembers & { bookUuid: string; veto?: boolean }
    >({
      queryFn: ({ bookUuid, veto = true }) => attempt(() => unlinkBook(bookUuid, { veto })),
      invalidatesTags: (_result, _error, { bookUuid, memberUuids }) =>
        bookLinkInvalidations([bookUuid, ...memberUuids]),
    }),
    setPinnedPrimary: build.mutation<null, OfMembers & { groupUuid: string; bookUuid: string | null }>({
      queryFn: ({ groupUuid, bookUuid }) => attemptWrite(() => setPinnedPrimary(groupUuid, bookUuid)),
      invalidatesTags: (_result, _error, { memberUuids }) => bookLinkInvalidations(memberUuids),
    }),
    setPreferredCopy: build.mutation<
      null,
      OfMembers & { bookUuid: string; format: BookFormat; chosenUuid: string }
    >({
      queryFn: (choice) => attemptWrite(() => setPreferredCopy(choice)),
      invalidatesTags: (_result, _error, { memberUuids }) => bookLinkInvalidations(memberUuids),
    }),
    rejectLinkProposal: build.mutation<
      null,
      { bookKeyA: string; bookKeyB: string; bookUuids: readonly string[] }
    >({
      queryFn: ({ bookKeyA, bookKeyB }) =>
        attemptWrite(() => vetoPairByKeys(bookKeyA, bookKeyB, 'Declined by the user')),
      invalidatesTags: (_result, _error, { bookUuids }) => bookLinkInvalidations(bookUuids),
    }),
  }),
})

export const {
  useGetBookLinkStateQuery,
  useSetPinnedPrimaryMutation,
  useSetPreferredCopyMutation,
  useRejectLinkProposalMutation,
} = bookLinksEndpoints
