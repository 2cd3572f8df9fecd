import { logger } from '#app/core/logging/logger.ts'
import { networkRefusal } from '#app/features/downloads/download-request.ts'
import { bookDownloadEndpoints } from '#app/features/downloads/endpoints.ts'
import { keyValues } from '#app/platform/storage/key-value.ts'
import type { AppDispatch } from '#app/store/types.ts'
import type { CreateJob } from './create-jobs.ts'
import type { UploadFormat } from './create-plan.ts'

/*
 * Downloads the copies that a job uploads. Each is requested only once, as the download queue repeats what can succeed. The
 * job remembers its requests, because a download of the user isn't its own to cancel.
 */

type Holder = { bookUuid: string; format: UploadFormat }

const requestedKey = ({ uuid }: CreateJob) => `readaloud-create.requested.${uuid}`

export const getRequestedFormats = async (job: CreateJob): Promise<Set<string>> =>
  new Set((await keyValues.get(requestedKey(job)))?.split(','))
export const forgetRequestedFormats = (job: CreateJob): Promise<void> => keyValues.remove(requestedKey(job))

/** Returns the reason when a download can't start. Without a suitable network, it waits for the next call. */
export async function requestDownloads(
  dispatch: AppDispatch,
  job: CreateJob,
  holders: readonly Holder[],
): Promise<string | null> {
  if (!holders.length || (await networkRefusal())) return null
  const requested = await getRequestedFormats(job)
  const { downloadBook } = bookDownloadEndpoints.endpoints
  for (const holder of holders) {
    logger.info('[readaloud-create] downloading first', holder)
    const { error } = await dispatch(downloadBook.initiate({ ...holder, origin: 'needed' }, { track: false }))
    if (error) return ('error' in error ? error.error : error.message) || 'A download did not start.'
    await keyValues.set(requestedKey(job), [...requested.add(holder.format)].join(','))
  }
  return null
}

/** Cancels only the downloads that the job has requested. */
export async function cancelRequestedDownloads(
  dispatch: AppDispatch,
  job: CreateJob,
  missing: readonly Holder[],
): Promise<void> {
  const requested = await getRequestedFormats(job)
  const { cancelDownload } = bookDownloadEndpoints.endpoints
  for (const holder of missing.filter(({ format }) => requested.has(format)))
    void dispatch(cancelDownload.initiate({ ...holder, comesBack: true }, { track: false }))
  await forgetRequestedFormats(job)
}
