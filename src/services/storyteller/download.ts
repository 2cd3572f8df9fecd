import { getCoverUrl } from '#app/core/cover-addresses.ts'
import { logger } from '#app/core/logging/logger.ts'
import { downloadArchive } from '#app/features/downloads/runners/archive.ts'
import { ensureLocalCovers } from '#app/features/downloads/runners/covers.ts'
import {
  type DownloadJob,
  noDownload,
  type SourceDownloader,
} from '#app/features/downloads/runners/download-job.ts'
import { type BearerAuth, bearerHeader } from '#app/features/downloads/runners/transfer.ts'
import { readServerToken } from '#app/features/sources/server-credentials.ts'
import { getDownloadUrl } from './urls.ts'

/** Downloads a format from any server with this API. `renew` is for servers whose tokens can be renewed. */
export async function fetchStorytellerBook(job: DownloadJob, renew?: BearerAuth['renew']) {
  const { book, server, format } = job
  const { serverBookUuid } = book
  if (!serverBookUuid)
    throw noDownload(`Book ${book.uuid} has no serverBookUuid, cannot resolve server download URL`)
  const auth = { token: await readServerToken(server.uuid), renew }
  logger.info(`${job.logPrefix} sign-in ${auth.token ? 'present' : 'missing'} for ${server.uuid}`)
  await downloadArchive(job, { url: getDownloadUrl(server.baseUrl, serverBookUuid, format), auth })
  return () =>
    ensureLocalCovers(
      job,
      (size) => getCoverUrl(server.baseUrl, serverBookUuid, size),
      bearerHeader(auth.token),
    )
}

export const storytellerDownloader: SourceDownloader = {
  source: 'storyteller',
  logPrefix: '[downloadListener]',
  fetch: fetchStorytellerBook,
}
