import { parseFeed as parseAnyFeed } from 'htmlparser2'
import { deviceFetch } from '#app/platform/network.ts'
import { feedUrl } from './fiction.ts'
import type { RoyalRoadFeed } from './queries.ts'

const timeoutMs = 15_000

class RoyalRoadFeedError extends Error {
  override name = 'RoyalRoadFeedError'
  /** Null when there was no answer. */
  statusCode: number | null
  constructor(message: string, statusCode: number | null) {
    super(message)
    this.statusCode = statusCode
  }
}

/** Returns the story and its latest chapters, in the order of the feed. */
export function parseFeed(text: string): RoyalRoadFeed {
  const feed = parseAnyFeed(text)
  if (feed?.type !== 'rss') throw new Error('Invalid feed format')
  const title = feed.title?.trim() || 'Untitled'
  const chapters = feed.items.flatMap((item) => {
    const url = item.link?.trim()
    const id = (url && /\/chapter\/(\d+)/.exec(url)?.[1]) ?? item.id
    if (!url || !id) return []
    // The parser removes the space at the end
    const named = `${item.title ?? ''} `
    const own = (named.startsWith(`${title} - `) ? named.slice(title.length + 3) : named).trim()
    return { id, title: own || 'Untitled chapter', url, publishedAt: item.pubDate?.getTime() || null }
  })
  return { title, chapters }
}

export async function fetchFeed(fictionId: string): Promise<RoyalRoadFeed> {
  const signal = AbortSignal.timeout(timeoutMs)
  const headers = { Accept: 'application/rss+xml, text/xml' }
  try {
    const response = await deviceFetch(feedUrl(fictionId), { headers, signal })
    if (response.ok) return parseFeed(await response.text())
    const { status } = response
    const message = status === 404 ? "This story isn't on Royal Road." : `Royal Road feed error: ${status}`
    throw new RoyalRoadFeedError(message, status)
  } catch (error) {
    throw signal.aborted ? new RoyalRoadFeedError('Royal Road feed timed out', null) : error
  }
}
