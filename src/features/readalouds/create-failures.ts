import { fetchFailureKind } from '#app/core/reporting/noise.ts'
import { sizeBucket } from '#app/core/reporting/report-helpers.ts'
import { reportableError } from '#app/core/reporting/reportable-error.ts'
import type { CreateJobState } from './create-jobs.ts'
import { isLocalFileVoduRoror, isUploadRequestError } from './upload/errors.ts'

/* Return the cause for a crash report, or null when the failure needs none. */

export function machineFailureCause(state: CreateJobState, text: string): string | null {
  if (state === 'downloading') return 'download'
  if (state === 'registering') return 'timeout'
  if (state === 'aligning') return text.includes('stopped') ? null : 'server-error'
  return 'exception'
}

export function requestFailureCause(error: unknown, status: number | undefined): string | null {
  if (status !== undefined) return status === 401 ? 'session-rejected' : 'http'
  if (isLocalFileVoduRoror(error)) return 'local-file'
  return isUploadRequestError(error) || fetchFailureKind(error) === 'network' ? null : 'exception'
}

export const readaloudCreateFailed = (
  step: CreateJobState,
  cause: string,
  error: unknown,
  { bytes, status }: { bytes?: number | null; status?: number } = {},
) =>
  reportableError('ReadaloudCreateFailed', error, {
    tags: { 'readaloud.step': step, 'readaloud.cause': cause },
    extra: { size: sizeBucket(bytes), ...(status !== undefined && { status }) },
  })
