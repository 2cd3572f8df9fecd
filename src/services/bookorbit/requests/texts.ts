import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { numberOrNull, textOrNull } from '#app/lib/json/loose-json.ts'
import { BookOrbitError } from '#app/services/bookorbit/errors.ts'
import type { BookOrbitRequest, RequestMedium, RequestStatus } from './request.ts'

type Part = string | number | false | null | undefined
/** Both leave out the empty parts. */
export const dotted = (...parts: Part[]): string => parts.filter(Boolean).join(' · ')
export const lines = (...parts: Part[]): string => parts.filter(Boolean).join('\n')

export const seriesLabel = ({
  seriesName,
  seriesIndex,
}: Pick<BookOrbitRequest, 'seriesName' | 'seriesIndex'>): string | null =>
  seriesName && (seriesIndex === null ? seriesName : `${seriesName} #${seriesIndex}`)

export function dateLabel(time: string | null, year: 'numeric' | null = 'numeric'): string | null {
  const date = new Date(time ?? '')
  return Number.isNaN(date.getTime())
    ? null
    : date.toLocaleDateString(undefined, { month: 'short', day: 'numeric', year: year ?? undefined })
}

const MEDIUM_LABELS = { ebook: 'Ebook', audiobook: 'Audiobook', comic: 'Comic' }
export const requestMediumLabel = (medium: RequestMedium): string => MEDIUM_LABELS[medium]

const STATUS_LABELS: Record<RequestStatus, { requester: string; approver?: string }> = {
  pending: { requester: 'Waiting for approval' },
  approved: { requester: 'Approved', approver: 'Approved, waiting to search' },
  rejected: { requester: 'Declined', approver: 'Rejected' },
  cancelled: { requester: 'Cancelled' },
  searching: { requester: 'Searching' },
  grabbed: { requester: 'Found, starting download' },
  downloading: { requester: 'Downloading' },
  importing: { requester: 'Adding to the library' },
  needs_review: {
    requester: 'Waiting for the server admin to check it',
    approver: 'Download needs checking',
  },
  available: { requester: 'In your library', approver: 'Added to the library' },
  failed: { requester: 'Could not be found', approver: "Couldn't be found" },
}
const downloadingLabel = (percent: number) => `Downloading, ${Math.round(percent)}%`

const requestStatusLabel = ({ status, download }: BookOrbitRequest) =>
  status === 'downloading' && download?.progressPercent
    ? downloadingLabel(download.progressPercent)
    : STATUS_LABELS[status].requester

export function adminStatusLabel({ status, selfServe, download }: BookOrbitRequest): string {
  if (status === 'pending' && selfServe) return 'Self-serve'
  if (status === 'downloading' && download) return downloadingLabel(download.progressPercent)
  return STATUS_LABELS[status].approver ?? STATUS_LABELS[status].requester
}

export const requestSubtitle = (request: BookOrbitRequest): string =>
  dotted(
    requestMediumLabel(request.mediaKind),
    requestStatusLabel(request),
    request.status === 'rejected' && request.decisionNote,
    request.status === 'failed' && request.statusReason,
  )

export const NO_REQUEST_PERMISSION =
  'Your BookOrbit account cannot request books. Ask the server admin for the Request books permission.'
const LIBRARY_UNREACHABLE =
  'Your account cannot reach the library this request would land in. Ask the server admin.'
const REFUSALS = new Map([
  ['SUBMIT_TITLE_REQUIRED', 'This result has no title to request.'],
  ['SUBMIT_LIBRARY_FORBIDDEN', LIBRARY_UNREACHABLE],
  ['SUBMIT_DEFAULT_LIBRARY_UNREACHABLE', LIBRARY_UNREACHABLE],
  ['SUBMIT_DESTINATION_REQUIRED', 'The server has no library set for requests. Ask the server admin.'],
  ['SUBMIT_TARGET_BOOK_NOT_FOUND', 'That book is no longer in a library you can reach.'],
  ['SUBMIT_TARGET_BOOK_HAS_MEDIUM', 'That book already has this format.'],
])

/** Returns why a request couldn't be sent. */
export function submitErrorMessage(error: unknown): string {
  if (!(error instanceof BookOrbitError)) return syncErrorMessage(error)
  const { status, errorCode, errorMeta, message } = error
  if (!errorCode) return status === 403 ? NO_REQUEST_PERMISSION : message
  if (errorCode !== 'SUBMIT_SELF_SERVE_LIMIT') return REFUSALS.get(errorCode) ?? message
  const limit = isRecord(errorMeta) ? (numberOrNull(errorMeta.limit) ?? textOrNull(errorMeta.limit)) : null
  return `You already have ${limit ?? 'the most'} downloads in progress. Try again when one finishes.`
}
