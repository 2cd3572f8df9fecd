import { logger } from '#app/core/logging/logger.ts'
import { reportableError } from '#app/core/reporting/reportable-error.ts'
import type { DownloadTarget } from '#app/database/storage/download-budget.ts'
import { recordDownloadFailure } from '#app/features/downloads/queries.ts'
import { type DownloadFailureKind, isSourceGone } from '#app/features/downloads/queue-rules.ts'
import { queueSiblingDownload, readLostDownload } from '#app/features/downloads/sibling-download.ts'
import { showDownloadState } from '#app/features/library/cached-books.ts'
import { downloadFailureReason, toDownloadFailureMessage } from '#app/features/library/download-status.ts'
import { getRecording } from '#app/features/narration/queries.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { failureCodeOf, httpStatusOf } from '#app/lib/errors/failure-code.ts'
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
  const code = failureCodeOf(error)
  if (kind === 'transient' && attempts !== DOWNLOAD_REPORT_AT_ATTEMPT && code !== 'broken') return
  const status = httpStatusOf(error)
  logger.error(
    `${logPrefix} download failed (${kind}, attempt ${attempts})`,
    reportableError('DownloadFailed', error, {
      extra: { attempts },
      tags: {
        'download.source': source,
        'download.format': format,
        'download.kind': kind,
        'download.stage': stage,
        'download.cause': code,
        ...(status && { 'download.http': String(status) }),
        ...tags,
      },
    }),
  )
}

/**
 * Puts the row back into the queue, or sets it to "ERROR". A row that has been removed or finished is left alone.
 */
export async function settleDownloadFailure(
  failure: Failure,
): Promise<DownloadFailureKind | 'already-settled'> {
  const { dispatch, bookUuid, format, logPrefix, error } = failure
  const recorded = await recordDownloadFailure(failure, error)
  if (!recorded) {
    logger.info(
      `${logPrefix} failure for ${describeTarget(failure)} arrived after the row settled, leaving it alone`,
    )
    return 'already-settled'
  }
  const { kind, attempts } = recorded
  const what =
    kind === 'transient' ? 'transient failure, returned to queue' : 'permanent failure, needs attention'
  logger.warn(`${logPrefix} ${what} for ${describeTarget(failure)}: ${syncErrorMessage(error)}`)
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
      downloadFailureReason(toDownloadFailureMessage(error)) ?? `The ${wanted} couldn't be downloaded`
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
