import type { Credentials } from '#app/core/http-authentication.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { loginFor } from '#app/services/opds/addresses.ts'
import { isOpdsSignInFailure, OpdsFetchError } from '#app/services/opds/errors.ts'
import type { OpdsEntry } from '#app/services/opds/feed-adapter.ts'
import { fetchOpdsFeed } from '#app/services/opds/fetch-feed.ts'

export type OpdsCrawlCheckpoint = { queue: string[]; visited: string[]; failedPasses?: number }
export type OpdsCrawlResult = {
  /** All pages were read, so a book that wasn't found has been removed. */
  complete: boolean
  /** Set only when pages remain for a later run. */
  remaining?: OpdsCrawlCheckpoint
  failedRetryable: number
}
export type OpdsDeltaResult =
  | { kind: 'navigation' | 'too-stale' }
  | { kind: 'delta'; newEntries: OpdsEntry[] }
/** `basicAuth` goes only to the origin of `rootUrl`, which is a page of the catalog at `catalogUrl`. */
export type CrawlStart = {
  rootUrl: string
  catalogUrl?: string
  basicAuth?: Credentials
  signal: AbortSignal
}

const MAX_PAGES = 5000
const PAGES_AT_ONCE = 6
const PAGES_PER_CHECKPOINT = 25
const PAGE_TIMEOUT_MS = 20_000

class OpdsCrawlAbortedError extends Error {
  override name = 'OpdsCrawlAbortedError'
  constructor() {
    super('OPDS crawl aborted')
  }
}
export function throwIfCancelled(signal: AbortSignal): void {
  if (signal.aborted) throw new OpdsCrawlAbortedError()
}

function isRetryableCrawlFailure(error: unknown): boolean {
  if (!(error instanceof OpdsFetchError)) return true
  const { failure, statusCode } = error
  return failure !== 'parse' && (statusCode === null || statusCode >= 500 || [408, 429].includes(statusCode))
}

/** Returns undefined for an invalid checkpoint, or one without remaining pages. */
export function readCheckpoint(stored: unknown): OpdsCrawlCheckpoint | undefined {
  const { queue, visited, failedPasses } = isRecord(stored) ? stored : {}
  if (!Array.isArray(queue) || !queue.length || !Array.isArray(visited)) return undefined
  return { queue, visited, failedPasses: typeof failedPasses === 'number' ? failedPasses : undefined }
}

type FullCrawl = CrawlStart & {
  resume?: OpdsCrawlCheckpoint
  /** Called for several pages at the same time. A rejection counts as a failure of the page. */
  onBatch: (entries: OpdsEntry[]) => Promise<void>
  onCheckpoint?: (checkpoint: OpdsCrawlCheckpoint) => Promise<void>
  maxPages?: number
}

/** Reads the catalog breadth first. Rejects only when it is cancelled or the login is refused. */
export async function crawlOpdsLibraryFull(crawl: FullCrawl): Promise<OpdsCrawlResult> {
  const {
    rootUrl,
    catalogUrl = rootUrl,
    basicAuth,
    signal,
    resume,
    onBatch,
    onCheckpoint,
    maxPages = MAX_PAGES,
  } = crawl
  const visited = new Set(resume?.visited)
  const queue = new Set(resume?.queue ?? [rootUrl]).difference(visited)
  const retries = new Set<string>()
  let pagesFetched = 0
  let pagesSinceCheckpoint = 0
  let hasFailedPage = false
  const pagesLeft = () => maxPages - pagesFetched
  const snapshot = () => ({ queue: [...retries, ...queue], visited: [...visited.difference(retries)] })

  async function visit(url: string) {
    const page = await fetchOpdsFeed({
      url,
      catalogUrl,
      basicAuth: loginFor(url, rootUrl, basicAuth),
      timeoutMs: PAGE_TIMEOUT_MS,
    })
    throwIfCancelled(signal)
    pagesFetched++
    if (page.kind === 'acquisition' && page.entries.length) await onBatch(page.entries)
    const sections = page.kind === 'navigation' ? page.entries.map(({ href }) => href) : []
    for (const link of [...sections, page.nextHref]) if (link && !visited.has(link)) queue.add(link)
  }

  while (queue.size && pagesLeft()) {
    throwIfCancelled(signal)
    const batch = [...queue.values().take(Math.min(PAGES_AT_ONCE, pagesLeft()))]
    for (const url of batch) {
      queue.delete(url)
      visited.add(url)
    }
    // Waits for all of them, so that nothing is written after the run has been recorded as failed
    const outcomes = await Promise.allSettled(batch.map(visit))
    throwIfCancelled(signal)
    for (const [index, outcome] of outcomes.entries()) {
      if (outcome.status === 'fulfilled') continue
      if (isOpdsSignInFailure(outcome.reason)) throw outcome.reason
      hasFailedPage = true
      if (isRetryableCrawlFailure(outcome.reason)) retries.add(batch[index]!)
    }
    pagesSinceCheckpoint += batch.length
    if (pagesSinceCheckpoint >= PAGES_PER_CHECKPOINT) {
      pagesSinceCheckpoint = 0
      await onCheckpoint?.(snapshot())
    }
  }
  return {
    complete: !queue.size && !hasFailedPage,
    remaining: retries.size || queue.size ? snapshot() : undefined,
    failedRetryable: retries.size,
  }
}

/** Reads the first page of a feed of recent books. "too-stale": all are new, so there may be more beyond the page. */
export async function crawlOpdsLibraryDelta(
  { rootUrl: url, catalogUrl, basicAuth, signal }: CrawlStart,
  filterKnown: (ids: string[]) => Promise<Set<string>>,
): Promise<OpdsDeltaResult> {
  throwIfCancelled(signal)
  const page = await fetchOpdsFeed({ url, catalogUrl, basicAuth })
  throwIfCancelled(signal)
  if (page.kind === 'navigation') return { kind: 'navigation' }
  const known = await filterKnown(page.entries.map(({ id }) => id))
  if (page.entries.length && !known.size) return { kind: 'too-stale' }
  return { kind: 'delta', newEntries: page.entries.filter(({ id }) => !known.has(id)) }
}
