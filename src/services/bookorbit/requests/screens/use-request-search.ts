import { useEffect, useMemo, useState } from 'react'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import type { BookOrbitRequest } from '#app/services/bookorbit/requests/request.ts'
import { checkAvailability, streamRequestSearch } from '#app/services/bookorbit/requests/search.ts'
import {
  availabilityKey,
  type AvailabilityMap,
  choiceKinds,
  groupCandidates,
  type MediumChoice,
  type RequestCandidate,
  type RequestWork,
} from '#app/services/bookorbit/requests/works.ts'
import { bookOrbitClient } from '#app/services/bookorbit/session.ts'

type Results = { works: RequestWork[]; availability: AvailabilityMap; isDone: boolean; error?: string }
type Search = { serverUuid: string; query: string; choice: MediumChoice }
const NO_RESULTS: Results = { works: [], availability: {}, isDone: false }

async function runSearch(
  { serverUuid, query, choice }: Search,
  signal: AbortSignal,
  update: (change: (results: Results) => Partial<Results>) => void,
) {
  const candidates: RequestCandidate[] = []
  let checkedCount = 0
  let checks = Promise.resolve()
  try {
    const client = await bookOrbitClient(serverUuid)
    function onCandidates(batch: RequestCandidate[]) {
      candidates.push(...batch)
      const works = groupCandidates(candidates)
      update(() => ({ works }))
      // Works keep their order, so the new ones are at the end
      const fresh = works.slice(checkedCount)
      checkedCount = works.length
      checks = checks.then(async () => {
        // Without an answer, the work shows its normal button
        const found = await checkAvailability(client, fresh, choiceKinds(choice)).catch(() => ({}))
        // A request that was sent during the check is newer than its answer
        update(({ availability }) => ({ availability: { ...found, ...availability } }))
      })
    }
    await streamRequestSearch(client, query, choice, { signal, onCandidates })
    await checks
    update(() => ({ isDone: true }))
  } catch (error) {
    update(() => ({ isDone: true, error: syncErrorMessage(error) }))
  }
}

/** Searches whenever `search` changes, and cancels the previous search. */
export function useRequestSearch(search: Search | null) {
  const [state, setState] = useState<{ search: Search | null; results: Results }>({
    search,
    results: NO_RESULTS,
  })
  const update = useMemo(
    () => (change: (results: Results) => Partial<Results>) =>
      setState((before) => {
        const results = before.search === search ? before.results : NO_RESULTS
        return { search, results: { ...results, ...change(results) } }
      }),
    [search],
  )
  useEffect(() => {
    if (!search) return
    const controller = new AbortController()
    void runSearch(search, controller.signal, (change) => controller.signal.aborted || update(change))
    return () => controller.abort()
  }, [search, update])

  function recordSubmitted(key: string, requests: readonly BookOrbitRequest[]) {
    const entries = requests.map(({ id, status, mediaKind, matchedBookId }) => [
      availabilityKey(key, mediaKind === 'audiobook' ? 'audiobook' : 'ebook'),
      {
        ownedBookId: status === 'available' ? matchedBookId : null,
        existingRequestId: id,
        existingRequestStatus: status,
        alreadySubscribed: true,
      },
    ])
    setState(({ search: current, results }) => ({
      search: current,
      results: { ...results, availability: { ...results.availability, ...Object.fromEntries(entries) } },
    }))
  }

  const results = state.search === search ? state.results : NO_RESULTS
  return { ...results, isSearching: search !== null && !results.isDone, recordSubmitted }
}
