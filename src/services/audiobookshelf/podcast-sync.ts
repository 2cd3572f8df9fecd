import { delay } from 'es-toolkit/promise'
import { logger } from '#app/core/logging/logger.ts'
import { getBook } from '#app/database/entries/entry-books.ts'
import { db } from '#app/database/handles.ts'
import { valueList } from '#app/database/value-list.ts'
import { getPodcastEpisodes, replacePodcastEpisodes } from '#app/features/podcasts/episode-queries.ts'
import { orderEpisodes } from '#app/features/podcasts/episode-rules.ts'
import { writePodcastManifest } from '#app/features/podcasts/manifest.ts'
import { getPodcast, getPodcastStamps, writePodcastShow } from '#app/features/podcasts/queries.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'
import { type AbsAuth, absGetPodcastItem } from './client.ts'
import { absPodcastEpisodes, absPodcastEpisodesStamp, absPodcastShow } from './podcast-facts.ts'
import type { AbsItem } from './records.ts'
import { storedBaseUrl } from './urls.ts'

async function storeAbsPodcast(
  bookUuid: string,
  item: AbsItem,
  { baseUrl, stamp }: { baseUrl: string; stamp: string | null },
): Promise<AudiobookManifest> {
  const now = Date.now()
  const show = absPodcastShow(item)
  // Saved positions and the player identify an episode by its address, so it must stay the same when the server moves
  const [known] = await getPodcastEpisodes(bookUuid)
  await writePodcastShow(bookUuid, show, now)
  await replacePodcastEpisodes(
    bookUuid,
    orderEpisodes(absPodcastEpisodes(item, storedBaseUrl(known?.audioUrl) ?? baseUrl), show.showType),
    stamp,
    now,
  )
  return writePodcastManifest(bookUuid, show, now)
}

/** Reads and stores the shows that changed. Returns the uuids of the stored ones; a show that fails is skipped. */
export async function syncAbsPodcastEpisodes({
  serverUuid,
  shows,
  force = false,
  ...auth
}: AbsAuth & { serverUuid: string; shows: readonly AbsItem[]; force?: boolean }): Promise<string[]> {
  if (!shows.length) return []
  const books = await db
    .selectFrom('book')
    .select(['uuid', 'opdsEntryId'])
    .where('serverUuid', '=', serverUuid)
    .where('opdsEntryId', 'in', valueList(shows.map(({ id }) => id)))
    .execute()
  const bookUuids = new Map(books.map(({ uuid, opdsEntryId }) => [opdsEntryId, uuid]))
  const stamps = await getPodcastStamps([...bookUuids.values()])

  // All shows first, because one without a row would be listed as an audiobook
  for (const show of shows) {
    const bookUuid = bookUuids.get(show.id)
    if (bookUuid && !stamps.has(bookUuid)) await writePodcastShow(bookUuid, absPodcastShow(show), Date.now())
  }

  const written = []
  for (const show of shows) {
    const bookUuid = bookUuids.get(show.id)
    const stamp = absPodcastEpisodesStamp(show)
    if (!bookUuid || (!force && stamps.get(bookUuid) === stamp)) continue
    try {
      const item = await absGetPodcastItem({ ...auth, itemId: show.id })
      await storeAbsPodcast(bookUuid, item, { baseUrl: auth.baseUrl, stamp })
      written.push(bookUuid)
    } catch (error) {
      logger.warn(`[ABS podcasts] episodes for ${show.id} failed: ${syncErrorMessage(error)}`)
    }
    await delay(0)
  }
  return written
}

/**
 * Returns the stored manifest, else one built from the stored episodes, else the server's. Returns null for a book that
 * isn't a podcast of this source.
 */
export async function ensureAbsPodcastManifest(
  bookUuid: string,
  { force = false, ...call }: AbsAuth & { itemId: string; force?: boolean },
): Promise<AudiobookManifest | null> {
  const show = await getPodcast(bookUuid)
  if (show?.source !== 'audiobookshelf') return null
  const book = force ? null : await getBook(bookUuid)
  if (book?.audiobook?.manifest) return book.audiobook.manifest
  if (book && show.episodeCount > 0)
    return writePodcastManifest(bookUuid, { ...book, author: null }, Date.now())
  return storeAbsPodcast(bookUuid, await absGetPodcastItem(call), { baseUrl: call.baseUrl, stamp: null })
}
