import { uniqBy } from 'es-toolkit/array'
import { useEffect, useMemo, useState } from 'react'
import { shallowEqual } from 'react-redux'
import type { OpdsFeedResult } from '#app/services/opds/feed-adapter.ts'
import { opdsFeedEndpoints, useGetOpdsFeedQuery } from '#app/services/opds/feed-endpoints.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'

type Content =
  | Pick<Extract<OpdsFeedResult, { kind: 'navigation' }>, 'kind' | 'entries'>
  | Pick<Extract<OpdsFeedResult, { kind: 'acquisition' }>, 'kind' | 'entries'>

/** Returns all entries of the pages loaded so far: books or sections, as on the first page. */
function joinPages(earlier: Content | null, page: OpdsFeedResult | undefined): Content | null {
  if (!page || !earlier) return page ?? earlier
  if (earlier.kind === 'acquisition' && page.kind === 'acquisition')
    return { kind: 'acquisition', entries: uniqBy([...earlier.entries, ...page.entries], ({ id }) => id) }
  if (earlier.kind === 'navigation' && page.kind === 'navigation')
    return { kind: 'navigation', entries: uniqBy([...earlier.entries, ...page.entries], ({ href }) => href) }
  // An empty last page that declares no kind reads as a list of sections
  return earlier
}

/** Keeps the pages above the last one up to date: a book that was borrowed can be on any of them. */
function useEarlierPages(serverUuid: string, urls: readonly string[]): (OpdsFeedResult | undefined)[] {
  const dispatch = useAppDispatch()
  const { getOpdsFeed } = opdsFeedEndpoints.endpoints
  useEffect(() => {
    const reads = urls.map((feedUrl) => dispatch(getOpdsFeed.initiate({ serverUuid, feedUrl })))
    return () => {
      for (const read of reads) read.unsubscribe()
    }
  }, [dispatch, getOpdsFeed, serverUuid, urls])
  const selectors = useMemo(
    () => urls.map((feedUrl) => getOpdsFeed.select({ serverUuid, feedUrl })),
    [getOpdsFeed, serverUuid, urls],
  )
  return useAppSelector((state) => selectors.map((select) => select(state).data), shallowEqual)
}

/** Returns a feed with the entries of all pages loaded so far. */
export function usePagedFeed(serverUuid: string, startUrl: string) {
  const [urls, setUrls] = useState([startUrl])
  const earlier = useEarlierPages(
    serverUuid,
    useMemo(() => urls.slice(0, -1), [urls]),
  )
  const {
    data: page,
    error,
    isFetching,
    refetch,
  } = useGetOpdsFeedQuery({ serverUuid, feedUrl: urls.at(-1)! })
  const content = useMemo(() => [...earlier, page].reduce(joinPages, null), [page, earlier])
  const next = page?.nextHref
  const isLoadingMore = isFetching && urls.length > 1
  // In some catalogs, the last page links to the first
  const canLoadMore = next && (isLoadingMore || !urls.includes(next))
  const loadNext = canLoadMore ? () => setUrls([...urls, next]) : undefined
  const failure = isFetching ? undefined : error
  // After a failed page, the earlier ones stay visible
  const hasFailedMore = !!failure && urls.length > 1
  return {
    page,
    content,
    error: hasFailedMore ? undefined : failure,
    loadError: hasFailedMore ? failure : undefined,
    isLoadingMore,
    loadMore: hasFailedMore ? () => void refetch() : loadNext,
    refetch,
  }
}
