import { logger } from '#app/core/logging/logger.ts'
import { getBookServerFields } from '#app/database/books/lookups.ts'
import { findServer } from '#app/database/servers/servers.ts'
import { downloadAudiobook } from '#app/features/downloads/runners/audio-files.ts'
import { ensureLocalCovers } from '#app/features/downloads/runners/covers.ts'
import {
  type DownloadJob,
  noDownload,
  type SourceDownloader,
} from '#app/features/downloads/runners/download-job.ts'
import { storeAudiobookManifest } from '#app/features/downloads/runners/prepare.ts'
import { bearerHeader } from '#app/features/downloads/runners/transfer.ts'
import { downloadWantedEpisodes, finishPodcastDownload } from '#app/features/podcasts/episode-runner.ts'
import { ExplainedError } from '#app/lib/errors/failure-code.ts'
import { absAuth, mayDownloadFromAbs } from './auth.ts'
import { type AbsAuth, absGetItem, requireFiles } from './client.ts'
import { absDownloadedManifest, absLocalNames, sortedAbsAudioFiles } from './manifest.ts'
import { absItemIdOf } from './stream.ts'
import { absAudioFileUrl, absCoverUrl, rehostAudioUrl } from './urls.ts'

const NO_DOWNLOAD_RIGHT = 'Your account on this server may not download books.'
const NO_ITEM_ID = 'This Audiobookshelf book is missing its item id. Sync the server and try again.'

const transferOptions = ({ token }: AbsAuth) => ({
  source: 'abs',
  credentials: () => ({ headers: bearerHeader(token) }),
})

async function fetchBook(job: DownloadJob, auth: AbsAuth, itemId: string): Promise<void> {
  job.stage = 'fetching_item_details'
  const item = requireFiles(await absGetItem({ ...auth, itemId, signal: job.signal }))
  const files = sortedAbsAudioFiles(item)
  if (!files.length) throw noDownload(`ABS item ${itemId} has no audio files`)
  const localNameOf = absLocalNames(item)
  const transfers = files.map((file) => ({
    remoteUrl: absAudioFileUrl(auth.baseUrl, itemId, file.ino),
    localName: localNameOf(file),
    size: file.metadata.size ?? null,
  }))
  await downloadAudiobook(job, transfers, transferOptions(auth))
  job.stage = 'building_manifest'
  await storeAudiobookManifest(job.bookUuid, absDownloadedManifest(item))
}

const fetchEpisodes = (job: DownloadJob, auth: AbsAuth) =>
  downloadWantedEpisodes(job, {
    ...transferOptions(auth),
    remoteUrlOf({ audioUrl }) {
      const url = rehostAudioUrl(audioUrl, auth.baseUrl)
      if (!url) throw noDownload(`The address of an episode isn't valid: ${audioUrl}`)
      return url
    },
  })

export const absDownloader: SourceDownloader = {
  source: 'abs',
  logPrefix: '[absDownloadListener]',
  async accept({ bookUuid }) {
    const book = await getBookServerFields(bookUuid)
    const server = book?.serverUuid ? await findServer(book.serverUuid) : null
    if (server && !(await mayDownloadFromAbs(server))) return { error: NO_DOWNLOAD_RIGHT }
    if (book && absItemIdOf(book)) return { format: 'audiobook' }
    logger.warn(`[downloadBook] ABS book ${bookUuid} has no opdsEntryId; cannot route to the ABS downloader`)
    return { error: NO_ITEM_ID }
  },
  async fetch(job) {
    job.stage = 'resolving_download_info'
    // What lists and restores queue isn't asked for before
    if (!(await mayDownloadFromAbs(job.server))) throw new ExplainedError('refused', NO_DOWNLOAD_RIGHT)
    const itemId = absItemIdOf(job.book)
    if (!itemId) throw noDownload(`Book ${job.bookUuid} has no Audiobookshelf item`)
    const auth = await absAuth(job.server.uuid)
    await (job.book.podcast ? fetchEpisodes(job, auth) : fetchBook(job, auth, itemId))
    return () => ensureLocalCovers(job, () => absCoverUrl(auth.baseUrl, itemId), bearerHeader(auth.token))
  },
  finish: (job) => (job.book.podcast ? finishPodcastDownload(job) : null),
}
