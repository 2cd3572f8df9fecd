import { chunk } from 'es-toolkit/array'
import { logger } from '#app/core/logging/logger.ts'
import { coverCacheLimitBytes } from '#app/core/preferences/cover-cache-limit.ts'
import { db } from '#app/database/handles.ts'
import { getPreferences } from '#app/database/preferences.ts'
import {
  applyCoverCacheLimit,
  bookOrbitWarmUrls,
  resolveCoverCacheLimit,
} from '#app/database/storage/cover-cache.ts'
import { valueList } from '#app/database/value-list.ts'
import { coverAuthHeaders, readCoverAuth } from '#app/features/covers/credentials.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { prefetch } from '#app/platform/display/images.ts'

const BATCH_SIZE = 40
const fullyWarmed = new Set<string>()
const warming = new Set<string>()

/** Reads the token for each batch, because it can expire while many covers are loaded. */
async function prefetchBatch(serverUuid: string, urls: string[]): Promise<boolean> {
  const auth = await readCoverAuth(serverUuid)
  const own = urls.filter((url) => coverAuthHeaders(url, auth))
  return prefetch(own, coverAuthHeaders(own[0], auth)).catch(() => false)
}

/** Loads covers into the cache: once per run all of the server's, then those of the given books. Never rejects. */
export async function warmBookOrbitCovers(
  serverUuid: string,
  bookUuids: readonly string[] = [],
): Promise<void> {
  const isFull = !fullyWarmed.has(serverUuid)
  if ((!isFull && !bookUuids.length) || warming.has(serverUuid)) return
  warming.add(serverUuid)
  const start = Date.now()
  let warmed = 0
  try {
    const books = await db
      .selectFrom('book')
      .select(['ebookCoverUrl', 'audiobookCoverUrl'])
      .where('serverUuid', '=', serverUuid)
      .$if(!isFull, (query) => query.where('uuid', 'in', valueList(bookUuids)))
      .orderBy('createdAt', 'desc')
      .execute()
    const { coverCacheLimitMb } = await getPreferences()
    applyCoverCacheLimit(coverCacheLimitMb)
    const urls = bookOrbitWarmUrls(
      books,
      coverCacheLimitBytes(await resolveCoverCacheLimit(coverCacheLimitMb)),
    )
    for (const batch of chunk(urls, BATCH_SIZE)) {
      if (!(await prefetchBatch(serverUuid, batch)) && !(await prefetchBatch(serverUuid, batch)))
        return logger.info(
          `[BookOrbit] cover warm stopped after ${warmed} of ${urls.length}: a batch failed twice`,
        )
      warmed += batch.length
    }
    fullyWarmed.add(serverUuid)
    logger.info(`[BookOrbit] covers warmed: ${warmed} of ${books.length} books in ${Date.now() - start} ms`)
  } catch (error) {
    logger.info(`[BookOrbit] cover warm stopped after ${warmed}: ${syncErrorMessage(error)}`)
  } finally {
    warming.delete(serverUuid)
  }
}
