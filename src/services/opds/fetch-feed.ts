import { Parser } from 'htmlparser2'
import { type Credentials, fetchWithAuth } from '#app/core/http-authentication.ts'
import { logger } from '#app/core/logging/logger.ts'
import { withoutKeysOf } from '#app/lib/addresses/address-keys.ts'
import { isOnServer } from '#app/lib/addresses/token-header.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { decodeText } from '#app/lib/text/decode-text.ts'
import { feedToInput } from './atom.ts'
import { Opds2OnlyError, OpdsElsewhereError, OpdsFetchError, OpdsNotAFeedError } from './errors.ts'
import { adaptFeedToResult, type OpdsFeedResult } from './feed-adapter.ts'
import { readFeedLoanInfo } from './loan-links.ts'
import { parseXml, type XmlElement } from './xml.ts'

export type FeedRequest = {
  url: string
  /** The address of the catalog to which the page belongs. By default it is the page itself. */
  catalogUrl?: string
  basicAuth?: Credentials | null
  timeoutMs?: number
  /** The address that the user typed, from which this one was found. By default it comes from a catalog's feed. */
  namedBy?: string
}

export const DEFAULT_TIMEOUT_MS = 10_000
const LOAN_MARKERS =
  /indirectAcquisition|opds-spec\.org\/(acquisition\/borrow|auth\/document)|librarysimplified\.org\/terms\/rel\/revoke/

function looksLikeHtml(body: string, contentType: string): boolean {
  const start = body.trimStart().slice(0, 512)
  if (/^(<!doctype\s+html|<html[\s>])/i.test(start)) return true
  return !/^(<\?xml|<feed)/i.test(start) && /text\/html/i.test(contentType)
}

/** Returns the OPDS feeds to which a web page links in its header. */
function discoverFeedLinks(html: string, baseUrl: string): string[] {
  const found = new Set<string>()
  new Parser({
    onopentag(name, { type = '', href }) {
      const address =
        name === 'link' && /profile=opds-catalog/i.test(type) && href && URL.parse(href, baseUrl)
      if (address) found.add(address.href)
    },
  }).end(html)
  return [...found]
}

function attachLoanInfo(feed: OpdsFeedResult, root: XmlElement, url: string): OpdsFeedResult {
  if (feed.kind !== 'acquisition') return feed
  const loans = readFeedLoanInfo(root, url)
  return { ...feed, entries: feed.entries.map((entry) => ({ ...entry, loan: loans.get(entry.id) })) }
}

/** A book's id reaches other devices, backups and shared links, where the key of a personal catalog must not stand. */
const hideKeysInIds = (feed: OpdsFeedResult, catalogUrl: string): OpdsFeedResult =>
  feed.kind === 'acquisition'
    ? {
        ...feed,
        entries: feed.entries.map((entry) => ({ ...entry, id: withoutKeysOf(catalogUrl, entry.id) })),
      }
    : feed

/** The time limit includes the body, and `deviceFetch` stops as soon as it is reached. */
async function fetchText({ url, basicAuth, timeoutMs = DEFAULT_TIMEOUT_MS, namedBy = '' }: FeedRequest) {
  const headers = { Accept: 'application/atom+xml, application/xml, text/xml' }
  const signal = AbortSignal.timeout(timeoutMs)
  const ask = (address: string) =>
    fetchWithAuth(address, { headers, signal, namedBy }, basicAuth).catch((error: unknown) => {
      const message = syncErrorMessage(error)
      logger.error(`[OPDS] fetch error url=${url} message=${message}`)
      throw new OpdsFetchError(message, null, url)
    })
  let response = await ask(url)
  // A redirect to another origin drops the login
  const { url: finalUrl } = response
  if (
    response.status === 401 &&
    basicAuth &&
    finalUrl &&
    URL.parse(finalUrl)?.origin !== URL.parse(url)?.origin
  ) {
    if (!isOnServer(finalUrl, url)) throw new OpdsElsewhereError(url, finalUrl)
    response = await ask(finalUrl)
  }
  if (!response.ok)
    throw new OpdsFetchError(`HTTP ${response.status}: ${response.statusText}`, response.status, url)
  const charset = /charset="?([\w-]+)/i.exec(response.headers.get('content-type') ?? '')?.[1]
  const read = async () => decodeText(new Uint8Array(await response.arrayBuffer()), charset)
  const body = await read().catch((error: unknown) => {
    const message = syncErrorMessage(error)
    logger.error(`[OPDS] body read error url=${url} message=${message}`)
    throw new OpdsFetchError(`Body read failed: ${message}`, null, url, 'body')
  })
  return { response, body }
}

/** Reads one page of a catalog. Every failure is an `OpdsFetchError`. The caller decides whether the login may go to `url`. */
export async function fetchOpdsFeed(request: FeedRequest): Promise<OpdsFeedResult> {
  const { url, catalogUrl = url } = request
  const { response, body } = await fetchText(request)
  const contentType = response.headers.get('content-type') ?? ''
  const finalUrl = response.url || url
  const answer = `status=${response.status} contentType=${contentType || 'none'}`
  const preview = body.slice(0, 200).replace(/\s+/g, ' ')

  if (looksLikeHtml(body, contentType)) {
    const alternates = discoverFeedLinks(body, finalUrl)
    logger.error(
      `[OPDS] not a feed url=${url} finalUrl=${finalUrl} ${answer} alternates=${alternates.length} preview=${preview}`,
    )
    throw new OpdsNotAFeedError(url, alternates)
  }
  if (/opds\+json/i.test(contentType) || /^\s*\{/.test(body)) {
    logger.error(`[OPDS] JSON in place of a feed url=${url} ${answer}`)
    throw new Opds2OnlyError(url)
  }
  try {
    const root = await parseXml(body)
    const feed = adaptFeedToResult(feedToInput(root), finalUrl)
    return hideKeysInIds(LOAN_MARKERS.test(body) ? attachLoanInfo(feed, root, finalUrl) : feed, catalogUrl)
  } catch (error) {
    const message = syncErrorMessage(error)
    logger.error(`[OPDS] xml parse error url=${url} ${answer} message=${message} preview=${preview}`)
    throw new OpdsFetchError(`XML parse failed: ${message}`, null, url, 'parse')
  }
}
