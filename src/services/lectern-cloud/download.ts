import { logger } from '#app/core/logging/logger.ts'
import { describeTarget, type SourceDownloader } from '#app/features/downloads/runners/download-job.ts'
import { fetchStorytellerBook, storytellerDownloader } from '#app/services/storyteller/download.ts'
import { lecternCloudTokenAfterRejection } from './connection.ts'

export const lecternCloudDownloader: SourceDownloader = {
  ...storytellerDownloader,
  fetch: (job) =>
    fetchStorytellerBook(job, async (rejected) => {
      const token = await lecternCloudTokenAfterRejection(job.dispatch, rejected)
      if (token)
        logger.info(`${job.logPrefix} Lectern Cloud session renewed, retrying ${describeTarget(job)}`)
      return token
    }),
}
