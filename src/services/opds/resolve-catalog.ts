import { uniqBy } from 'es-toolkit/array'
import type { Credentials } from '#app/core/http-authentication.ts'
import { logger } from '#app/core/logging/logger.ts'
import { isOnServer } from '#app/lib/addresses/token-header.ts'
import { withoutTrailingSlashes } from '#app/lib/addresses/trailing-slashes.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { loginFor } from './addresses.ts'
import {
  isOpdsSignInFailure,
  Opds2OnlyError,
  OpdsElsewhereError,
  OpdsFetchError,
  OpdsNoFeedFoundError,
  OpdsNotAFeedError,
} from './errors.ts'
import type { OpdsFeedResult } from './feed-adapter.ts'
import { fetchOpdsFeed } from './fetch-feed.ts'

/** Returns the addresses to try when `url` isn't a feed. */
function opdsCandidateUrls(url: string, alternates: readonly string[] = []): string[] {
  const { origin, pathname = '' } = URL.parse(url) ?? {}
  const inFolder = `${withoutTrailingSlashes(url)}/opds`
  const guesses = origin ? [inFolder, `${origin}/opds`, `${origin}/opds/v1.2/catalog`] : [inFolder]
  // If the address looks like a feed, only addresses below it are tried
  const isFeedAddress = /\/opds\b|\.(xml|atom)$/i.test(pathname)
  const nearby = isFeedAddress
    ? guesses.filter((guess) => guess.startsWith(`${withoutTrailingSlashes(url)}/v`))
    : guesses
  return uniqBy([url, ...alternates, ...nearby], withoutTrailingSlashes).slice(1)
}

const worthLookingNearby = (error: unknown): error is OpdsFetchError =>
  error instanceof OpdsFetchError &&
  !(error instanceof Opds2OnlyError || error instanceof OpdsElsewhereError) &&
  (error.failure === 'parse' || error.statusCode === 404 || error.statusCode === 405)

/** Returns the address of the feed. Users often type the address of their server instead. */
export async function resolveOpdsCatalog(
  url: string,
  { basicAuth }: { basicAuth?: Credentials | null } = {},
): Promise<{ url: string; feed: OpdsFeedResult }> {
  const open = async (address: string) => {
    const feed = await fetchOpdsFeed({
      url: address,
      basicAuth: loginFor(address, url, basicAuth),
      namedBy: url,
    })
    const isNowSecured = feed.address.startsWith('https:') && isOnServer(feed.address, address)
    return { url: isNowSecured ? address.replace(/^http:/i, 'https:') : address, feed }
  }
  try {
    return await open(url)
  } catch (first) {
    if (!worthLookingNearby(first)) throw first
    const isWebPage = first instanceof OpdsNotAFeedError
    for (const candidate of opdsCandidateUrls(url, isWebPage ? first.alternates : [])) {
      logger.warn(`[OPDS] resolve: ${url} is not a feed (${first.message}); trying ${candidate}`)
      try {
        const found = await open(candidate)
        logger.warn(`[OPDS] resolve: found the feed at ${candidate}`)
        return found
      } catch (error) {
        if (isOpdsSignInFailure(error, { orForbidden: true })) throw error
        logger.warn(`[OPDS] resolve: ${candidate} failed (${syncErrorMessage(error)})`)
      }
    }
    throw new OpdsNoFeedFoundError(url)
  }
}
