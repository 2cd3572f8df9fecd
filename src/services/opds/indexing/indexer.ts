import { chunk, uniqBy } from 'es-toolkit/array'
import type { RemoteBook } from '#app/features/sources/catalog-import.ts'
import type { OpdsEntry } from '#app/services/opds/feed-adapter.ts'
import {
  crawlOpdsLibraryDelta,
  crawlOpdsLibraryFull,
  type CrawlStart,
  type OpdsCrawlCheckpoint,
  type OpdsCrawlResult,
  throwIfCancelled,
} from './crawl.ts'
import { NO_PROGRESS, type OpdsIndexChange } from './queries.ts'
import { indexableBooks } from './remote-books.ts'

/** The books of one server, and the index row of one of its libraries. */
export type IndexStore = {
  /** Books that may be known ones with another id are held back until `release`. */
  upsert: (books: RemoteBook[]) => Promise<void>
  isHoldingBack: () => boolean
  /** Writes the books that were held back. `gone` are the uuids of books that the catalog no longer contains. */
  release: (gone: string[]) => Promise<void>
  /** Returns the uuids of the books whose remote id is not among these. */
  findUnlisted: (remoteIds: ReadonlySet<string>) => Promise<string[]>
  remove: (bookUuids: string[]) => Promise<void>
  filterKnown: (remoteIds: string[]) => Promise<Set<string>>
  /** Returns how many of the catalog's books are in the library. */
  count: () => Promise<number>
  setState: (changes: OpdsIndexChange) => Promise<void>
}

/** After this many consecutive runs with failed pages, the index counts as failed. */
const OPDS_MAX_FAILED_PASSES = 5
/** A feed for crawlers may contain the whole catalog on one page. */
const ENTRIES_PER_WRITE = 500

const ready = () => ({ status: 'READY', lastIndexedAt: new Date().toISOString(), lastError: null }) as const

function outcomeOf(
  { remaining, failedRetryable }: OpdsCrawlResult,
  earlierFailedPasses = 0,
): OpdsIndexChange {
  if (!remaining) return { ...ready(), progress: 1, nextUrl: null }
  const failedPasses = failedRetryable ? earlierFailedPasses + 1 : 0
  const unfinished = { ...ready(), progress: 0, nextUrl: JSON.stringify({ ...remaining, failedPasses }) }
  if (failedPasses < OPDS_MAX_FAILED_PASSES) return unfinished
  const lastError = `${failedRetryable} catalog pages could not be read. Retry reads them again.`
  return { ...unfinished, status: 'ERROR', lastError }
}

/** Writes every book of the catalog. Removes missing books only if this run has read all pages itself. */
export async function runOpdsFullIndex(
  store: IndexStore,
  crawl: CrawlStart & { resume?: OpdsCrawlCheckpoint },
): Promise<void> {
  const { resume, signal } = crawl
  const seen = new Set<string>()
  // A continued run sees only some of the books
  const countEntries = async () => (resume ? store.count() : seen.size)
  await store.setState({ status: 'INDEXING', lastError: null, ...(!resume && NO_PROGRESS) })

  async function writeEntries(entries: OpdsEntry[]) {
    throwIfCancelled(signal)
    const books = uniqBy(indexableBooks(entries), ({ remoteId }) => remoteId).filter(
      ({ remoteId }) => !seen.has(remoteId),
    )
    for (const { remoteId } of books) seen.add(remoteId)
    await store.upsert(books)
    await store.setState({ entriesIndexed: await countEntries() })
  }

  async function onBatch(entries: OpdsEntry[]) {
    for (const part of chunk(entries, ENTRIES_PER_WRITE)) await writeEntries(part)
  }
  const result = await crawlOpdsLibraryFull({
    ...crawl,
    onBatch,
    // A later run that continues from here wouldn't see the waiting books again
    onCheckpoint: async (checkpoint) => {
      // A continued run can't tell which books are gone, so none needs to wait for its end
      if (resume) await store.release([])
      if (!store.isHoldingBack()) await store.setState({ nextUrl: JSON.stringify(checkpoint) })
    },
  })
  let gone: string[] = []
  let isWhole = result.complete && !resume
  if (isWhole && (await store.findUnlisted(seen)).length) {
    // A book that is removed during the crawl moves another onto a page that was read already, so all pages are read
    // again
    isWhole = (await crawlOpdsLibraryFull({ ...crawl, onBatch })).complete
    if (isWhole) gone = await store.findUnlisted(seen)
  }
  await store.release(gone)
  // Only now, because a book whose id has been given to another one has counted as listed
  if (isWhole) await store.remove(await store.findUnlisted(seen))
  const count = await countEntries()
  await store.setState({
    ...outcomeOf(result, resume?.failedPasses),
    entriesIndexed: count,
    entriesTotal: count,
  })
}

/**
 * Adds the newest books. Returns "too-stale" when a full run is needed, also to find out whether a new book is a known
 * one with another id.
 */
export async function runOpdsDeltaIndex(store: IndexStore, start: CrawlStart): Promise<'done' | 'too-stale'> {
  const result = await crawlOpdsLibraryDelta(start, store.filterKnown)
  if (result.kind === 'delta') {
    await store.upsert(indexableBooks(result.newEntries))
    if (store.isHoldingBack()) return 'too-stale'
    await store.setState({ ...ready(), entriesIndexed: await store.count() })
  }
  return result.kind === 'too-stale' ? 'too-stale' : 'done'
}
