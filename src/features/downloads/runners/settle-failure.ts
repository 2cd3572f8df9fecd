import { logger } from '#app/core/logging/logger.ts'
import { reportableError } from '#app/core/reporting/reportable-error.ts'
import { getBookProvider } from '#app/database/servers/servers.ts'
import type { DownloadTarget } from '#app/database/storage/download-budget.ts'
import { recordDownloadFailure } from '#app/features/downloads/queries.ts'
import {
  classifyDownloadError,
  downloadErrorMessage,
  downloadFailureCause,
  type DownloadFailureKind,
  httpStatusOfFailure,
  isSourceGone,
  toDownloadFailureMessage,
} from '#app/features/downloads/queue-rules.ts'
import { queueSiblingDownload, readLostDownload } from '#app/features/downloads/sibling-download.ts'
import { showDownloadState } from '#app/features/library/cached-books.ts'
import { downloadFailureReason } from '#app/features/library/download-status.ts'
import { getRecording } from '#app/features/narration/queries.ts'
import { loadProvider } from '#app/services/providers.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { prepareNoticeToast } from '#app/store/undo-toast.ts'
import { restoreEarlierFiles } from './archive.ts'
import { describeTarget } from './download-job.ts'

/** A transient failure is reported once, at this attempt. */
const DOWNLOAD_REPORT_AT_ATTEMPT = 3

/** A book of which a new edition is downloaded can't be opened. After this many attempts, the earlier one is kept. */
const GIVE_UP_EDITION_AT_ATTEMPT = 3

type Failure = DownloadTarget & {
  dispatch: AppDispatch
  error: unknown
  logPrefix: string
  source: string
  stage: string
  tags: Record<string, string>
}

function report(failure: Failure, kind: DownloadFailureKind, attempts: number): void {
  const { error, logPrefix, source, format, stage, tags } = failure
  const folderMissing = attempts === 1 && downloadErrorMessage(error).includes('No storage directory indexed')
  if (kind === 'transient' && attempts !== DOWNLOAD_REPORT_AT_ATTEMPT && !folderMissing) return
  const status = httpStatusOfFailure(error)
  logger.error(
    `${logPrefix} download failed (${kind}, attempt ${attempts})`,
    reportableError('DownloadFailed', error, {
      extra: { attempts },
      tags: {
        'download.source': source,
        'download.format': format,
        'download.kind': kind,
        'download.stage': stage,
        'download.cause': downloadFailureCause(error),
        ...(status && { 'download.http': String(status) }),
        ...tags,
      },
    }),
  )
}

/** Only a source knows all of its errors that mean a refused sign-in. Everything after this knows them by their status. */
async function withSignInStatus({ bookUuid, error }: Failure): Promise<unknown> {
  const source = await loadProvider(await getBookProvider(bookUuid))
  if (httpStatusOfFailure(error) || !source?.needsSignIn?.(error)) return error
  return Object.assign(new Error(downloadErrorMessage(error), { cause: error }), { status: 401 })
}

/**
 * Puts the row back into the queue, or sets it to "ERROR". A row that has been removed or finished is left alone.
 */
export async function settleDownloadFailure(
  given: Failure,
): Promise<DownloadFailureKind | 'already-settled'> {
  const error = await withSignInStatus(given)
  const failure = { ...given, error }
  const { dispatch, bookUuid, format, logPrefix } = failure
  const kind = classifyDownloadError(error)
  const attempts = await recordDownloadFailure(failure, kind, toDownloadFailureMessage(error))
  if (attempts === null) {
    logger.info(
      `${logPrefix} failure for ${describeTarget(failure)} arrived after the row settled, leaving it alone`,
    )
    return 'already-settled'
  }
  const what =
    kind === 'transient' ? 'transient failure, returned to queue' : 'permanent failure, needs attention'
  logger.warn(`${logPrefix} ${what} for ${describeTarget(failure)}: ${downloadErrorMessage(error)}`)
  report(failure, kind, attempts)

  if (
    (kind === 'permanent' || attempts >= GIVE_UP_EDITION_AT_ATTEMPT) &&
    (await restoreEarlierFiles(failure))
  ) {
    logger.warn(`${logPrefix} keeping the earlier files of ${describeTarget(failure)}`)
    const isRecording = format === 'readaloud' && (await getRecording(bookUuid))
    const [wanted, kept] = isRecording
      ? ['readaloud', 'audio made on this device']
      : ['other edition', 'earlier one']
    const reason =
      downloadFailureReason(downloadErrorMessage(error)) ?? `The ${wanted} couldn't be downloaded`
    dispatch(prepareNoticeToast(`${reason}. The ${kept} stays.`))
    return kind
  }
  if (kind === 'permanent' && isSourceGone(error))
    await readLostDownload(failure)
      .then(queueSiblingDownload)
      .catch((cause: unknown) =>
        logger.warn(`${logPrefix} couldn't queue another copy for ${bookUuid}: ${String(cause)}`),
      )
  const downloadStatus = kind === 'transient' ? 'QUEUED' : 'ERROR'
  showDownloadState(dispatch, bookUuid, [format], { downloadStatus, downloadProgress: 0 })
  return kind
}
