import type { Credentials } from '#app/core/http-authentication.ts'
import { loginFor } from '#app/services/opds/addresses.ts'
import type { OpdsFeedResult, OpdsNavigationEntry } from '#app/services/opds/feed-adapter.ts'
import { fetchOpdsFeed } from '#app/services/opds/fetch-feed.ts'

export type OpdsFeedDiscovery = {
  /** Where a full crawl starts; null when the catalog can't be indexed. */
  fullUrl: string | null
  /** The page whose first entries are the newest. */
  deltaUrl: string | null
}

const ALL_BOOKS = /alphabetical|all\s+books|by[ -]?title|^all\b|^(books|titles?|catalog)$/i
const RECENT = /recent|newest|newly|added|latest|updated|new\b/i
const EXCLUDED =
  /hot|popular|rated|rating|best|discover|featured|recommend|unread|shelf|series|author|publisher|categor|language|format|tag|read\b/i

const isAllLettersSection = ({ title, href }: OpdsNavigationEntry) =>
  /^all\b/i.test(title) || /\/all\b|letter\/0+([/?]|$)/i.test(href)

/** The section with all books may itself be a list of initial letters, with one entry for all of them. */
function startOfAllBooks(page: OpdsFeedResult, url: string): string {
  const allLetters = page.kind === 'navigation' ? page.entries.find(isAllLettersSection) : undefined
  return page.crawlableHref ?? allLetters?.href ?? url
}

/** Finds the pages to index. Few catalogs have a feed for crawlers, so others are chosen by their sections' titles. */
export async function discoverOpdsFeeds(
  rootUrl: string,
  basicAuth?: Credentials,
): Promise<OpdsFeedDiscovery> {
  // The catalog may not be among the user's servers yet
  const open = (url: string) =>
    fetchOpdsFeed({ url, namedBy: rootUrl, basicAuth: loginFor(url, rootUrl, basicAuth) })
  const root = await open(rootUrl)
  if (root.crawlableHref || root.kind === 'acquisition') {
    const url = root.crawlableHref ?? rootUrl
    return { fullUrl: url, deltaUrl: url }
  }
  const sections = root.entries.filter(({ title }) => !EXCLUDED.test(title))
  const allBooks = sections.find(({ title }) => ALL_BOOKS.test(title) && !RECENT.test(title))
  return {
    fullUrl: allBooks ? startOfAllBooks(await open(allBooks.href), allBooks.href) : null,
    deltaUrl: sections.find(({ title }) => RECENT.test(title))?.href ?? null,
  }
}
