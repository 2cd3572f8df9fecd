import { sortBy } from 'es-toolkit/array'
import { sumBy } from 'es-toolkit/math'
import { getLocalBookFileUrl } from '#app/core/files/storage-layout.ts'
import { logger } from '#app/core/logging/logger.ts'
import { db } from '#app/database/handles.ts'
import { areBooksAway, requireBooksFolder } from '#app/database/storage/book-files.ts'
import { getDownloadStatus } from '#app/features/downloads/queries.ts'
import { findMissingFile } from '#app/features/downloads/verify-files.ts'
import { files } from '#app/platform/storage/files.ts'
import {
  countDownloadedEpisodes,
  getPodcastEpisodes,
  keepEpisodesAway,
  listHeardStreams,
  listUnaskedEpisodes,
  type PodcastEpisodeRecord,
  setEpisodeDownloadStatus,
} from './episode-queries.ts'
import { DELETED_SORT_INDEX } from './queries.ts'

type EpisodeFile = Pick<PodcastEpisodeRecord, 'episodeId' | 'localFilename' | 'downloadStatus'>

const episodeFileUrl = (bookUuid: string, episode: Pick<EpisodeFile, 'localFilename'>): string =>
  getLocalBookFileUrl(bookUuid, 'audiobook', episode.localFilename)

/** Returns null when the episode must be streamed. Resets an episode whose file is missing or empty. */
export async function downloadedEpisodeUri(bookUuid: string, episode: EpisodeFile): Promise<string | null> {
  const { episodeId, localFilename, downloadStatus } = episode
  if (downloadStatus !== 'DOWNLOADED') return null
  const missing = await findMissingFile({ bookUuid, format: 'audiobook' }, [{ href: localFilename }])
  if (!missing) return episodeFileUrl(bookUuid, episode)
  logger.warn('[podcasts] downloaded episode has no file; streaming it instead', { bookUuid, episodeId })
  requireBooksFolder()
    .then(() => setEpisodeDownloadStatus(bookUuid, [episodeId], 'NONE'))
    .then(() => syncShowDownloadStatus(bookUuid))
    .catch((error: unknown) => logger.warn('[podcasts] could not reset a missing episode', error))
  return null
}

async function writeShowStatus(bookUuid: string, { evenWhileQueued }: { evenWhileQueued: boolean }) {
  const downloaded = (await countDownloadedEpisodes(bookUuid)) > 0
  await db
    .updateTable('audiobook')
    .set({ downloadStatus: downloaded ? 'DOWNLOADED' : 'NONE', downloadProgress: downloaded ? 100 : 0 })
    .where('bookUuid', '=', bookUuid)
    .$if(!evenWhileQueued, (query) => query.where('downloadStatus', 'in', ['DOWNLOADED', 'NONE', 'ERROR']))
    .execute()
}

/**
 * Updates the show's download status: "DOWNLOADED" while any episode is. A show that is queued, downloading or paused
 * keeps its status.
 */
const syncShowDownloadStatus = (bookUuid: string): Promise<void> =>
  writeShowStatus(bookUuid, { evenWhileQueued: false })

/** Ends the show's download, and sets the status that follows from its episodes. */
export const settleShowDownload = (bookUuid: string): Promise<void> =>
  writeShowStatus(bookUuid, { evenWhileQueued: true })

async function deleteFiles(bookUuid: string, episodes: readonly EpisodeFile[], failure: string) {
  for (const episode of episodes)
    try {
      const file = episodeFileUrl(bookUuid, episode)
      for (const path of [file, `${file}.part`]) await files.deleteAsync(path, { idempotent: true })
    } catch (error) {
      logger.warn(failure, error)
    }
  await setEpisodeDownloadStatus(
    bookUuid,
    episodes.map(({ episodeId }) => episodeId),
    'NONE',
  )
}

/** Cancels the show's pending episodes. Downloaded ones stay. Without `comesBack`, they are kept away. */
export async function cancelShowDownload(
  bookUuid: string,
  { comesBack }: { comesBack?: boolean },
): Promise<void> {
  const wanted = (await getPodcastEpisodes(bookUuid)).filter(
    ({ downloadStatus }) => downloadStatus === 'WANTED',
  )
  await deleteFiles(bookUuid, wanted, '[podcasts] could not delete a partial episode')
  if (!comesBack)
    await keepEpisodesAway(
      bookUuid,
      wanted.map(({ episodeId }) => episodeId),
    )
  await settleShowDownload(bookUuid)
}

/**
 * After a permanent failure, resets the episodes and their show, so that they can be requested again. Returns whether the
 * user had requested one.
 */
export async function releaseWantedEpisodes(bookUuid: string): Promise<boolean> {
  const wanted = (await getPodcastEpisodes(bookUuid)).filter(
    ({ downloadStatus }) => downloadStatus === 'WANTED',
  )
  if (!wanted.length || (await getDownloadStatus({ bookUuid, format: 'audiobook' })) !== 'ERROR') return false
  await setEpisodeDownloadStatus(
    bookUuid,
    wanted.map(({ episodeId }) => episodeId),
    'NONE',
  )
  await settleShowDownload(bookUuid)
  return wanted.some(({ downloadOrigin }) => downloadOrigin === 'manual')
}

export async function removeEpisodeFiles(bookUuid: string, episodeIds: readonly string[]): Promise<void> {
  if (!episodeIds.length) return
  const ids = new Set(episodeIds)
  const episodes = (await getPodcastEpisodes(bookUuid)).filter(({ episodeId }) => ids.has(episodeId))
  await deleteFiles(bookUuid, episodes, '[podcasts] could not delete an episode file')
  await syncShowDownloadStatus(bookUuid)
}

async function removeAll(episodes: readonly { bookUuid: string; episodeId: string }[]): Promise<void> {
  for (const [bookUuid, own] of Map.groupBy(episodes, (episode) => episode.bookUuid))
    await removeEpisodeFiles(
      bookUuid,
      own.map(({ episodeId }) => episodeId),
    )
}

/** Makes room under the download limit, which counts a show that is being heard among the fixed downloads. */
export async function removeHeardEpisodes(inUse: readonly string[]): Promise<void> {
  await removeAll((await listHeardStreams()).filter(({ bookUuid }) => !inUse.includes(bookUuid)))
}

/**
 * Removes a show's oldest downloads until the others fit, except the last copy of an episode. Returns their size: 0 if none
 * is left, or for another book.
 */
export async function keepNewestEpisodes(bookUuid: string, roomBytes: number): Promise<number> {
  const isLastCopy = ({ sortIndex }: PodcastEpisodeRecord) => sortIndex >= DELETED_SORT_INDEX
  const kept = sortBy(
    (await getPodcastEpisodes(bookUuid)).filter(({ downloadStatus }) => downloadStatus === 'DOWNLOADED'),
    [(episode) => !isLastCopy(episode), ({ publishedAt, addedAt }) => -(publishedAt ?? addedAt)],
  )
  const size = () => sumBy(kept, ({ sizeBytes }) => sizeBytes ?? Infinity)
  const removed: string[] = []
  while (size() > roomBytes && !kept.every(isLastCopy)) removed.push(kept.pop()!.episodeId)
  if (kept.length) await removeEpisodeFiles(bookUuid, removed)
  return size()
}

/**
 * For a server on which another person signs in. Otherwise each show that the former one has listened to would stay on
 * the device, beside the same show of the new one.
 */
export async function removeUnaskedEpisodes(serverUuid: string): Promise<void> {
  if (!(await areBooksAway())) await removeAll(await listUnaskedEpisodes(serverUuid))
}
