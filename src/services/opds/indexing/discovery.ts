import type { Credentials } from '#app/core/http-authentication.ts'
import { loginFor } from '#app/services/opds/addresses.ts'
import type { OpdsFeedResult, OpdsNavigationEntry } from '#app/services/opds/feed-adapter.ts'
import { fetchOpdsFeed } from '#app/services/opds/fetch-feed.ts'
import { CRAWLABLE_REL, NEWEST_REL } from '#app/services/opds/relations.ts'

export type OpdsFeedDiscovery = {
  /** Where a full crawl starts; null when the catalog can't be indexed. */
  fullUrl: string | null
  /** The page whose first entries are the newest. */
  deltaUrl: string | null
}

type Section = OpdsNavigationEntry

const ALL_BOOKS = /alphabetical|all\s+books|by[ -]?title|^all\b|^(books|titles?|catalog)$/i
const RECENT = /recent|newest|newly|added|latest|updated|new\b/i
const EXCLUDED =
  /hot|popular|rated|rating|best|discover|featured|recommend|unread|shelf|series|author|publisher|categor|language|format|tag|read\b/i
const ALL_BOOKS_TRANSLATED =
  /alle (?:bücher|boeken)|tous les livres|todos los libros|todos os livros|tutti i libri|wszystkie książki|все книги|nach titel|par titre|por título|per titolo|op titel|по названию|по алфавиту|алфавитном|alphabetisch|alphabétique|alfabétic|alfabetic|すべての本|タイトル順|所有书籍|全部书籍|按书名/i
const RECENT_TRANSLATED =
  /neueste|neuzugänge|zuletzt|nouveau|récent|nuev[oa]s|recientes|novidades|recentes|nuovi|recenti|nieuw|nowe|новые|новинки|недавн|新着|最新|最近/i
/**
 * Servers translate the titles of their sections, but not the addresses. calibre writes "Otitle" in hexadecimal, and COPS
 * numbers its pages.
 */
const AT_ALL_BOOKS = /\/(?:4f7469746c65|books|titles?|all)\/?(?:\?|$)|[?&]page=4(?:&|$)/i
const AT_RECENT = /\/(?:4f6e6577657374|new|newest|recent|latest)\/?(?:\?|$)|[?&]page=10(?:&|$)/i

const isRecent = ({ title, href, rel }: Section) =>
  rel === NEWEST_REL ||
  (RECENT.test(title) && !EXCLUDED.test(title)) ||
  AT_RECENT.test(href) ||
  RECENT_TRANSLATED.test(title)
const isOfAllBooks = ({ title, rel }: Section) =>
  rel === CRAWLABLE_REL || (ALL_BOOKS.test(title) && !RECENT.test(title) && !EXCLUDED.test(title))

const isAllLettersSection = ({ title, href }: OpdsNavigationEntry) =>
  /^all\b/i.test(title) || /\/all\b|letter\/0+([/?]|$)/i.test(href)

/** The section with all books may itself be a list of initial letters, with one entry for all of them. */
function startOfAllBooks(page: OpdsFeedResult, url: string): string {
  const allLetters = page.kind === 'navigation' ? page.entries.find(isAllLettersSection) : undefined
  return page.crawlableHref ?? allLetters?.href ?? url
}

/** Finds the pages to index. Few catalogs have a feed for crawlers, so others are chosen by their sections. */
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
  const sections = root.entries
  const allBooks =
    sections.find(isOfAllBooks) ??
    sections.find(({ href }) => AT_ALL_BOOKS.test(href)) ??
    sections.find(({ title }) => ALL_BOOKS_TRANSLATED.test(title))
  return {
    fullUrl: allBooks ? startOfAllBooks(await open(allBooks.href), allBooks.href) : null,
    deltaUrl: sections.find(isRecent)?.href ?? null,
  }
}
