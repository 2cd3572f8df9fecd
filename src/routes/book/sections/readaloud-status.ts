import {
  formatAlignmentStageLabel,
  formatAlignmentStageWithStep,
  isAlignmentActiveStatus,
  toExactPercent,
} from '#app/features/library/creation-view.ts'

/** A server's record of a readaloud that it is aligning. */
export type ServerReadaloud = {
  status?: string | null
  currentStage?: string | null
  /** A fraction up to 1, or a percentage. */
  stageProgress?: number | null
  queuePosition?: number | null
}
export type ReadaloudVariant = 'processing' | 'queued' | 'error' | 'aligned' | 'none'
type Status = ServerReadaloud['status']

export const STATUS_COLOR_TOKENS: Record<
  ReadaloudVariant,
  { background: string; text: string; bar: string }
> = {
  processing: { background: 'bg-blue-500/15', text: 'text-blue-700 dark:text-blue-300', bar: 'bg-blue-500' },
  queued: {
    background: 'bg-orange-500/15',
    text: 'text-orange-800 dark:text-orange-300',
    bar: 'bg-orange-500',
  },
  error: { background: 'bg-destructive/15', text: 'text-destructive', bar: 'bg-destructive' },
  aligned: { background: 'bg-green-500/15', text: 'text-green-800 dark:text-green-300', bar: 'bg-green-500' },
  none: { background: 'bg-secondary', text: 'text-muted-foreground', bar: 'bg-muted-foreground' },
}

const STATUSES = new Map<Status, { variant: ReadaloudVariant; label: string }>([
  ['CREATED', { variant: 'queued', label: 'Created' }],
  ['QUEUED', { variant: 'queued', label: 'Queued' }],
  ['PROCESSING', { variant: 'processing', label: 'Processing' }],
  ['STOPPED', { variant: 'error', label: 'Stopped' }],
  ['ERROR', { variant: 'error', label: 'Error' }],
  ['ALIGNED', { variant: 'aligned', label: 'Ready' }],
])

const isSet = (value: number | null | undefined) => typeof value === 'number'
const percentText = (progress: number) => `${(Math.round(toExactPercent(progress) * 10) / 10).toFixed(1)}%`

export const getReadaloudVariant = (status: Status): ReadaloudVariant =>
  STATUSES.get(status)?.variant ?? 'none'

/** Returns whether the server has an unfinished readaloud. */
export const isUnaligned = (status: Status): boolean => !!status && status !== 'ALIGNED'

export function getStatusLabel(status: Status, readaloud?: ServerReadaloud | null): string {
  if (!status) return 'No readaloud'
  if (status === 'QUEUED' && isSet(readaloud?.queuePosition)) return `Queue #${readaloud.queuePosition}`
  return STATUSES.get(status)?.label ?? ''
}

export function getRowDetail(readaloud: ServerReadaloud | null | undefined): string | null {
  const { status, currentStage, stageProgress, queuePosition } = readaloud ?? {}
  if (status === 'PROCESSING' && currentStage)
    return (
      formatAlignmentStageLabel(currentStage) +
      (isSet(stageProgress) ? `, ${percentText(stageProgress)}` : '')
    )
  if (status === 'QUEUED' && isSet(queuePosition)) return `Position ${queuePosition} in queue`
  return status === 'ERROR' && currentStage ? `Failed at: ${currentStage}` : null
}

export function processingBannerText({
  status,
  currentStage,
  stageProgress,
  queuePosition,
}: ServerReadaloud): string {
  switch (status) {
    case 'CREATED':
      return 'Readaloud created, waiting to start'
    case 'QUEUED':
      return isSet(queuePosition) ? `Queued, position ${queuePosition}` : 'Queued for processing'
    case 'PROCESSING': {
      if (!currentStage) return 'Processing...'
      const step = formatAlignmentStageWithStep(currentStage) ?? formatAlignmentStageLabel(currentStage)
      return `Processing - ${step}${isSet(stageProgress) ? `: ${percentText(stageProgress)}` : ''}`
    }
    case 'STOPPED':
      return currentStage ? `Stopped at: ${currentStage}` : 'Processing stopped'
    case 'ERROR':
      return currentStage ? `Error at: ${currentStage}` : 'Processing error'
    default:
      return 'Unknown status'
  }
}

/** The books that a server is aligning or has failed on, in the order of its queue. */
export function filterProcessingBooks<Book extends { readaloud?: ServerReadaloud | null }>(
  books: readonly Book[],
): Book[] {
  const place = (book: Book) => book.readaloud?.queuePosition ?? Number.MAX_SAFE_INTEGER
  return books
    .filter(({ readaloud }) => isAlignmentActiveStatus(readaloud?.status) || readaloud?.status === 'ERROR')
    .toSorted((a, b) => place(a) - place(b))
}

export const swapReplacesText = (formats: readonly string[]): string =>
  formats.length
    ? `Replaces your downloaded ${formats.includes('audiobook') ? (formats.includes('ebook') ? 'ebook & audiobook' : 'audiobook') : 'ebook'}`
    : 'Your imported files stay'
