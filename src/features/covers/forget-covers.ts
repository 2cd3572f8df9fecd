import { COVER_WIDTH_BUCKETS } from '#app/core/cover-addresses.ts'
import { logger } from '#app/core/logging/logger.ts'
import { db } from '#app/database/handles.ts'
import { listServerConnections } from '#app/database/servers/connections.ts'
import { addressesOf } from '#app/database/servers/server-identity.ts'
import { getServer } from '#app/database/servers/servers.ts'
import { coverCache } from '#app/platform/display/images.ts'
import { bookCoverArt } from './cover-art.ts'

const REMOVED_AT_ONCE = 500

/** Returns every address from which screens may have loaded the covers of a server's books. */
async function serverCoverAddresses(serverUuid: string): Promise<string[]> {
  const server = await getServer(serverUuid)
  const baseUrls = addressesOf(server, await listServerConnections(serverUuid))
  const rows = await db
    .selectFrom('book')
    .select(['ebookCoverUrl', 'audiobookCoverUrl', 'serverBookUuid', 'serverUpdatedAt'])
    .where('serverUuid', '=', serverUuid)
    .execute()
  const addresses = rows.flatMap((row) => {
    const book = {
      ...row,
      ebookCoverLocalPath: null,
      audiobookCoverLocalPath: null,
      serverProvider: server.provider,
    }
    return (['ebook', 'audio'] as const).flatMap((kind) =>
      baseUrls.flatMap((baseUrl) =>
        [undefined, ...COVER_WIDTH_BUCKETS].flatMap(
          (displayWidth) =>
            bookCoverArt({ book, kind, baseUrl, displayWidth, dataDirectory: null, pixelRatio: 1 }).sources,
        ),
      ),
    )
  })
  return [...new Set(addresses)]
}

/**
 * Removes a server's covers from the cache, so that they are fetched again. Returns false if that failed: the caller
 * then clears the whole cache.
 */
export async function forgetServerCovers(serverUuid: string): Promise<boolean> {
  try {
    const addresses = await serverCoverAddresses(serverUuid)
    for (let at = 0; at < addresses.length; at += REMOVED_AT_ONCE)
      await coverCache.remove(addresses.slice(at, at + REMOVED_AT_ONCE))
    return true
  } catch (error) {
    logger.warn(`[covers] could not forget server covers: ${String(error)}`)
    return false
  }
}
