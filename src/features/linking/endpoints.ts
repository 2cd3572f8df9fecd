import { type BookLinkState, getBookLinkState } from '#app/database/links/book-link-state.ts'
import {
  demoteAutoLinks,
  linkBooks,
  setPinnedPrimary,
  setPreferredCopy,
  unlinkBook,
} from '#app/database/links/link-groups.ts'
import { type LinksBefore, readLinksBefore, restoreLinks } from '#app/database/links/link-undo.ts'
import { forgetVeto, vetoPairByKeys } from '#app/database/links/link-vetoes.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { attempt, attemptWrite } from '#app/store/attempts.ts'
import { bookTags } from '#app/store/cache-tags.ts'
import { localApi, type Tag } from '#app/store/local-api.ts'
import type { AutoLinkPassResult } from './matching/link-pass.ts'
import { runAutoLinkPass } from './matching/pass-scheduling.ts'
import type { LinkProposal, LinkSuggestion } from './matching/proposals.ts'
import { type IgnoredPair, type LinkedGroupSummary, listIgnoredPairs, listLinkedGroups } from './queries.ts'

/** The copies whose cached pages a change makes outdated. */
type OfMembers = { memberUuids: readonly string[] }

export const bookLinkInvalidations = (bookUuids: readonly string[]): Tag[] => [
  'Books',
  'BookLinks',
  ...bookTags(bookUuids),
]

const invalidatedResults = new WeakSet<AutoLinkPassResult>()
/** Calls during a running pass get the result of that pass, but only the first of them invalidates the tags. */
export function linkPassInvalidations(result: AutoLinkPassResult | null): Tag[] | null {
  if (!result?.affectedBookUuids.length || invalidatedResults.has(result)) return null
  invalidatedResults.add(result)
  // "Books" covers every book: a tag for each of thousands would block the screen
  return bookLinkInvalidations([])
}

const loadProposals = () => import('./matching/proposals.ts')

export const bookLinksEndpoints = localApi.injectEndpoints({
  endpoints: (build) => ({
    getBookLinkState: build.query<BookLinkState, { bookUuid: string }>({
      queryFn: ({ bookUuid }) => attempt(() => getBookLinkState(bookUuid)),
      // A sync that removes a copy invalidates only the books
      providesTags: (_result, _error, { bookUuid }) => [
        'BookLinks',
        { type: 'BookLinks', id: bookUuid },
        { type: 'Books', id: 'LINK-STATE' },
      ],
    }),
    getLinkProposals: build.query<LinkProposal[], { bookUuid: string }>({
      queryFn: ({ bookUuid }) => attempt(async () => (await loadProposals()).getLinkProposals(bookUuid)),
      providesTags: ['BookLinks'],
    }),
    listAllLinkSuggestions: build.query<LinkSuggestion[], void>({
      queryFn: () => attempt(async () => (await loadProposals()).listAllLinkSuggestions()),
      providesTags: ['BookLinks'],
    }),
    listLinkedGroups: build.query<LinkedGroupSummary[], void>({
      queryFn: () => attempt(listLinkedGroups),
      providesTags: ['BookLinks'],
    }),
    listIgnoredPairs: build.query<IgnoredPair[], void>({
      queryFn: () => attempt(listIgnoredPairs),
      providesTags: ['BookLinks'],
    }),
    runAutoLink: build.mutation<AutoLinkPassResult | null, void>({
      queryFn: () => attempt(() => runAutoLinkPass({ force: true })),
      invalidatesTags: ['Books', 'BookLinks'],
    }),
    demoteAutoLinks: build.mutation<Awaited<ReturnType<typeof demoteAutoLinks>>, void>({
      queryFn: () => attempt(demoteAutoLinks),
      invalidatesTags: ['Books', 'BookLinks'],
    }),
    forgetIgnoredPair: build.mutation<null, { pairKey: string }>({
      queryFn: ({ pairKey }) =>
        attemptWrite(async () => {
          await forgetVeto(pairKey)
        }),
      invalidatesTags: ['BookLinks'],
    }),
    linkBooks: build.mutation<
      { groupUuid: string; before: LinksBefore },
      { bookUuids: readonly string[]; reason?: string }
    >({
      queryFn: ({ bookUuids, reason = 'Linked by you' }) =>
        attempt(async () => {
          const before = await readLinksBefore(bookUuids)
          return {
            groupUuid: await linkBooks(bookUuids, { origin: 'manual', reason, confidence: 1 }),
            before,
          }
        }),
      invalidatesTags: (_result, _error, { bookUuids }) => bookLinkInvalidations(bookUuids),
    }),
    /** Removes a copy from its group. With `veto`, automatic linking never joins them again. */
    unlinkBook: build.mutation<
      { dissolved: boolean; before: LinksBefore } | null,
      OfMembers & { bookUuid: string; veto?: boolean }
    >({
      queryFn: ({ bookUuid, veto = true }) =>
        attempt(async () => {
          const before = await readLinksBefore([bookUuid])
          const unlinked = await unlinkBook(bookUuid, { veto })
          return unlinked && { ...unlinked, before }
        }),
      invalidatesTags: (_result, _error, { bookUuid, memberUuids }) =>
        bookLinkInvalidations([bookUuid, ...memberUuids]),
    }),
    /** Undoes a link or an unlink, and restores the earlier groups, pins and vetoes. */
    restoreLinks: build.mutation<null, LinksBefore>({
      queryFn: (before) => attemptWrite(() => restoreLinks(before)),
      invalidatesTags: (_result, _error, { bookUuids }) => bookLinkInvalidations(bookUuids),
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
  useGetLinkProposalsQuery,
  useListAllLinkSuggestionsQuery,
  useListLinkedGroupsQuery,
  useListIgnoredPairsQuery,
  useRunAutoLinkMutation,
  useForgetIgnoredPairMutation,
  useSetPinnedPrimaryMutation,
  useSetPreferredCopyMutation,
  useRejectLinkProposalMutation,
} = bookLinksEndpoints
