import { bookOrbitCoverUrl, COVER_WIDTH_LIST, isWebAddress } from '#app/core/cover-addresses.ts'
import { logger } from '#app/core/logging/logger.ts'
import {
  automaticCoverCacheMb,
  coverCacheLimitBytes,
  normalizeCoverCacheLimitMb,
  warmCoverCount,
} from '#app/core/preferences/cover-cache-limit.ts'
import { rawDb } from '#app/database/handles.ts'
import { coverCache } from '#app/platform/display/images.ts'

/* Caches covers from servers on the device, by their addresses. The size of the cache is limited. */

/** The cache's settings show only where there is one. */
export const coverCacheSupported = (): boolean => coverCache !== undefined

async function countServerCovers(): Promise<number> {
  const { rows } = await rawDb.execute(
    `select count(*) as covers from book where ebook_cover_url like 'http%' or audiobook_cover_url like 'http%'`,
  )
  return Number(rows[0]?.covers)
}
/** The setting in megabytes; automatic follows the size of the library. */
export async function resolveCoverCacheLimit(setting: unknown): Promise<number> {
  const chosen = normalizeCoverCacheLimitMb(setting)
  return chosen || automaticCoverCacheMb(await countServerCovers().catch(() => 0))
}

let applied: number | undefined
async function apply(setting: unknown, trim: boolean) {
  const limit = await resolveCoverCacheLimit(setting)
  if (limit !== applied) {
    applied = limit
    await coverCache.setLimit(coverCacheLimitBytes(limit))
  }
  if (trim) await coverCache.trim()
}
/** In the background. With `trim` the cache gets as small as that at once. */
export function applyCoverCacheLimit(setting: unknown, { trim = false } = {}): void {
  apply(setting, trim).catch((error) => logger.warn(`[covers] cache trim failed: ${String(error)}`))
}

export const coverCacheUsage = (): Promise<{ bytes: number } | null> => coverCache.usage().catch(() => null)

type CoverUrls = { ebookCoverUrl: string | null; audiobookCoverUrl: string | null }
const remoteCovers = (books: readonly CoverUrls[]) =>
  books
    .flatMap(({ ebookCoverUrl, audiobookCoverUrl }) => [ebookCoverUrl, audiobookCoverUrl])
    .filter((address): address is string => address !== null && isWebAddress(address))

/** The addresses of BookOrbit covers that are worth fetching ahead: those of the first books, as many as fit. */
export function bookOrbitWarmUrls(books: readonly CoverUrls[], cacheBytes: number): string[] {
  const most = warmCoverCount(cacheBytes)
  const found = new Set<string>()
  for (const address of remoteCovers(books)) {
    if (found.size >= most) break
    const small = bookOrbitCoverUrl(address, COVER_WIDTH_LIST)
    if (small) found.add(small)
  }
  return [...found]
}
