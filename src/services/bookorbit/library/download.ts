import { deleteArchive, downloadArchive } from '#app/features/downloads/runners/archive.ts'
import { downloadAudiobook } from '#app/features/downloads/runners/audio-files.ts'
import { ensureLocalCovers } from '#app/features/downloads/runners/covers.ts'
import type { DownloadJob, SourceDownloader } from '#app/features/downloads/runners/download-job.ts'
import { storeAudiobookManifest } from '#app/features/downloads/runners/prepare.ts'
import { type BearerAuth, bearerHeader } from '#app/features/downloads/runners/transfer.ts'
import { bookOrbitUrl } from '#app/lib/addresses/bookorbit-url.ts'
import { ExplainedError, httpStatusOf } from '#app/lib/errors/failure-code.ts'
import type { BookOrbitClient } from '#app/services/bookorbit/client.ts'
import { bookOrbitClient } from '#app/services/bookorbit/session.ts'
import { readOrbitCache, writeOrbitCache } from '#app/services/bookorbit/state-cache.ts'
import { audioAssetUrl, audioFilename, readiumAudioManifest } from './audio-manifest.ts'
import { fileDownloadUrl, fileFor } from './mapping.ts'
import { requestOrbitAudio, requestOrbitBook } from './present-book.ts'

const bearerAuth = async (client: BookOrbitClient): Promise<BearerAuth> => ({
  token: await client.accessToken(),
  renew: (rejected) => client.tokenAfterRejection(rejected),
})

async function fetchEpub(job: DownloadJob, client: BookOrbitClient, remoteId: number): Promise<void> {
  const { server, format } = job
  const fileId = fileFor(await requestOrbitBook(client, server.uuid, remoteId), format).id
  const attempt = `download-attempt:${format}`
  // The partial file belongs to another file of the server and can't be continued
  if ((await readOrbitCache(server.uuid, remoteId, attempt)) !== fileId) await deleteArchive(job)
  await writeOrbitCache(server.uuid, remoteId, attempt, fileId)
  await downloadArchive(job, { url: fileDownloadUrl(client.baseUrl, fileId), auth: await bearerAuth(client) })
  await writeOrbitCache(server.uuid, remoteId, `download-file:${format}`, fileId)
}

async function fetchAudio(job: DownloadJob, client: BookOrbitClient, remoteId: number): Promise<void> {
  const manifest = await requestOrbitAudio(client, job.server.uuid, remoteId)
  const files = manifest.assets.map((asset) => ({
    remoteUrl: fileDownloadUrl(client.baseUrl, asset.fileId),
    streamUrl: audioAssetUrl(client.baseUrl, manifest.book.id, asset.assetId),
    localName: audioFilename(asset),
    size: asset.sizeBytes,
  }))
  await downloadAudiobook(job, files, {
    source: 'bookorbit',
    credentials: async () => ({ auth: await bearerAuth(client) }),
  })
  job.stage = 'building_manifest'
  await storeAudiobookManifest(job.bookUuid, readiumAudioManifest(client.baseUrl, manifest, true))
}

const withRefusalInWords = (error: unknown) =>
  httpStatusOf(error) === 403 ? new ExplainedError('refused', 'Your account may not download books.') : error

export const bookOrbitDownloader: SourceDownloader = {
  source: 'bookorbit',
  logPrefix: '[downloadListener]',
  async fetch(job) {
    job.stage = 'fetching_item_details'
    const client = await bookOrbitClient(job.server.uuid)
    const remoteId = Number(job.book.opdsEntryId)
    const fetchFiles = job.format === 'audiobook' ? fetchAudio : fetchEpub
    await fetchFiles(job, client, remoteId).catch((error: unknown) => {
      throw withRefusalInWords(error)
    })
    return async () =>
      ensureLocalCovers(
        job,
        ({ audio }) =>
          bookOrbitUrl(client.baseUrl, `/books/${remoteId}/cover?medium=${audio ? 'audio' : 'ebook'}`),
        bearerHeader(await client.accessToken()),
      )
  },
}
