import { localMediaFilename } from '#app/core/files/storage-layout.ts'
import { logger } from '#app/core/logging/logger.ts'
import { waitForDownloadEnd } from '#app/features/downloads/claims.ts'
import { bookDownloadEndpoints } from '#app/features/downloads/endpoints.ts'
import { downloadAudioFiles } from '#app/features/downloads/runners/audio-files.ts'
import type { DownloadJob } from '#app/features/downloads/runners/download-job.ts'
import { settleShowDownload } from './episode-files.ts'
import {
  getPodcastEpisodes,
  noteEpisodeDownloaded,
  type PodcastEpisodeRecord,
  setEpisodeDownloadStatus,
} from './episode-queries.ts'

/* Downloads a show: one run of its audiobook row downloads all episodes with the status "WANTED". */

type Options = Pick<Parameters<typeof downloadAudioFiles>[2], 'source' | 'credentials'> & {
  remoteUrlOf: (episode: PodcastEpisodeRecord) => string
}

const getWantedEpisodes = async (bookUuid: string) =>
  (await getPodcastEpisodes(bookUuid)).filter(({ downloadStatus }) => downloadStatus === 'WANTED')

export async function downloadWantedEpisodes(
  job: DownloadJob,
  { remoteUrlOf, ...transfer }: Options,
): Promise<void> {
  const { bookUuid } = job
  const listFiles = async () =>
    (await getWantedEpisodes(bookUuid)).map((episode) => ({
      episodeId: episode.episodeId,
      remoteUrl: remoteUrlOf(episode),
      localName: localMediaFilename(episode.localFilename),
      size: episode.sizeBytes,
    }))
  let downloaded = 0
  const gone: string[] = []
  let failure: unknown
  await downloadAudioFiles(job, await listFiles(), {
    ...transfer,
    more: listFiles,
    async onFileDone({ episodeId }) {
      downloaded++
      await noteEpisodeDownloaded(bookUuid, episodeId)
    },
    async onFileGone({ episodeId }, error) {
      logger.warn('[podcasts] the server lacks an episode', { bookUuid, episodeId })
      failure = error
      gone.push(episodeId)
    },
  })
  if (failure && !downloaded) throw failure
  await setEpisodeDownloadStatus(bookUuid, gone, 'NONE')
}

/** Starts another run for episodes that were requested while this one was ending. */
async function downloadLateEpisodes({ bookUuid, format, dispatch }: DownloadJob): Promise<void> {
  await waitForDownloadEnd(bookUuid, format)
  if (!(await getWantedEpisodes(bookUuid)).length) return
  const request = { bookUuid, format, silentPolicyBlock: true } as const
  await dispatch(bookDownloadEndpoints.endpoints.downloadBook.initiate(request, { track: false }))
}

export async function finishPodcastDownload(job: DownloadJob): Promise<void> {
  job.stage = 'finishing_podcast'
  await settleShowDownload(job.bookUuid)
  downloadLateEpisodes(job).catch((error: unknown) =>
    logger.warn('[podcasts] could not go on downloading', error),
  )
}
