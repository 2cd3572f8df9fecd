import { clamp } from 'es-toolkit/math'
import type { ListRole } from '#app/features/reading-accounts/queries.ts'
import {
  getTotalDuration,
  locatorFraction,
  type ReadingOrder,
  STARTED_MIN_PROGRESSION,
  STARTED_MIN_SECONDS,
} from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { RateLimitInfo } from './client.ts'
import type {
  HardcoverUserBookRead,
  ProgressBasis,
  UserBookReadFields,
  UserBookRevertFacts,
} from './user-books.ts'

export const HARDCOVER_STATUS = { wantToRead: 1, reading: 2, read: 3, paused: 4, didNotFinish: 5 } as const

const MAX_ATTEMPTS = 8
const BACKOFF_BASE_MS = 30_000
const BACKOFF_CAP_MS = 6 * 3_600_000
/** Because of rounding to pages, Hardcover can be this far ahead without a newer position. */
const BACKWARD_TOLERANCE = 0.005
const PRIVATE_PRIVACY_ID = 3

export type SessionProgress = { progression: number; seconds: number | null; medium: 'text' | 'audio' }
type ReadPlace = Pick<HardcoverUserBookRead, 'progressPages' | 'progressSeconds'>

export function statusToHardcover(statusName: string | undefined): number | null {
  if (statusName === 'Reading') return HARDCOVER_STATUS.reading
  return statusName === 'Completed' ? HARDCOVER_STATUS.read : null
}
export const roleToHardcover = (role: ListRole): number => HARDCOVER_STATUS[role]

export function localDateString(time: number): string {
  const date = new Date(time)
  return [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, '0'))
    .join('-')
}

/** Returns null when the change has used all its attempts. What the user has written never does. */
export function nextAttemptDelayMs(
  attempts: number,
  rateLimit: RateLimitInfo | null,
  { isWritten = false } = {},
): number | null {
  if (attempts + 1 >= MAX_ATTEMPTS && !isWritten) return null
  if (rateLimit && rateLimit.retryAfterSeconds !== null)
    return Math.max(1000, rateLimit.retryAfterSeconds * 1000)
  if (rateLimit && rateLimit.remaining <= 0 && rateLimit.resetSeconds > 0)
    return rateLimit.resetSeconds * 1000 + 1000
  return Math.min(BACKOFF_BASE_MS * 2 ** attempts, BACKOFF_CAP_MS)
}
export const shouldPauseForRateLimit = (rateLimit: RateLimitInfo | null): boolean =>
  !!rateLimit && rateLimit.remaining <= 2

/** Returns whether the entry may be deleted: only one that this app created, and that contains no more than a start. */
export const mayRevertUserBook = (entry: UserBookRevertFacts & { origin: string | null }): boolean =>
  entry.origin === 'app' &&
  entry.statusId === HARDCOVER_STATUS.reading &&
  entry.rating === null &&
  !entry.hasReview &&
  !entry.hasPrivateNotes &&
  entry.finishedReads === 0

const isUsable = (measure: number | null): measure is number =>
  measure !== null && Number.isFinite(measure) && measure > 0
const scale = (fraction: number, measure: number | null) =>
  isUsable(measure) && Number.isFinite(fraction) ? Math.round(clamp(fraction, 0, 1) * measure) : null

/** Returns pages for text and seconds for audio, or the other unit when Hardcover knows only that. */
export function progressFields(
  { progression, seconds, medium }: SessionProgress,
  basis: ProgressBasis,
): UserBookReadFields | null {
  const progressPages = scale(progression, basis.pages)
  const progressSeconds = scale(progression, basis.audioSeconds)
  const inPages = progressPages === null ? null : { progressPages }
  const inSeconds = progressSeconds === null ? null : { progressSeconds }
  if (medium === 'text') return inPages ?? inSeconds
  return inSeconds ?? inPages ?? (isUsable(seconds) ? { progressSeconds: Math.round(seconds) } : null)
}

export function remoteProgression(read: ReadPlace, basis: ProgressBasis): number | null {
  const share = (part: number | null, whole: number | null) =>
    isUsable(part) && isUsable(whole) ? clamp(part / whole, 0, 1) : null
  return share(read.progressSeconds, basis.audioSeconds) ?? share(read.progressPages, basis.pages)
}

export const wouldMoveBackward = (remote: number | null, local: number): boolean =>
  remote !== null && Number.isFinite(local) && remote > clamp(local, 0, 1) + BACKWARD_TOLERANCE

export function describeRemote(fraction: number, { progressSeconds, progressPages }: ReadPlace): string {
  const percent = `${Math.round(clamp(fraction, 0, 1) * 100)}%`
  if (isUsable(progressSeconds)) {
    const hours = Math.floor(progressSeconds / 3600)
    return `${percent} (${hours ? `${hours} h ` : ''}${Math.floor((progressSeconds % 3600) / 60)} min in)`
  }
  return isUsable(progressPages) ? `${percent} (page ${Math.round(progressPages)})` : percent
}

export const shouldAskToMatch = (facts: {
  optionOn: boolean
  hasLink: boolean
  askedBefore: boolean
}): boolean => facts.optionOn && !facts.hasLink && !facts.askedBefore

export const shouldSendProgress = (accountChoice: boolean, bookChoice: boolean | null | undefined): boolean =>
  bookChoice ?? accountChoice

export const progressCountsAsStarted = ({ progression, seconds }: SessionProgress): boolean =>
  progression > STARTED_MIN_PROGRESSION || (seconds ?? 0) >= STARTED_MIN_SECONDS

export function sessionEndProgress({
  locator,
  medium,
  audiobookOrder,
  readaloudOrder,
}: {
  locator: Locator | null
  medium: SessionProgress['medium']
  audiobookOrder: ReadingOrder
  readaloudOrder: ReadingOrder
}): SessionProgress | null {
  const readingOrder = audiobookOrder?.length ? audiobookOrder : readaloudOrder
  const progression = locatorFraction(locator, readingOrder)
  if (progression === null) return null
  const duration = medium === 'audio' ? getTotalDuration(readingOrder) : 0
  return { progression, seconds: duration > 0 ? progression * duration : null, medium }
}

export function finishTextStartsAsReview(
  choice: 'account' | 'note' | 'review',
  privacySettingId: number | null,
): boolean {
  if (choice !== 'account') return choice === 'review'
  return privacySettingId !== null && privacySettingId !== PRIVATE_PRIVACY_ID
}

/** Adds a text below an earlier one, unless that was done already. */
export function addText(earlier: string | null | undefined, text: string): string {
  const before = earlier?.trim()
  if (!before || text === before || text.startsWith(`${before}\n\n`)) return text
  return before.endsWith(`\n\n${text}`) ? before : `${before}\n\n${text}`
}
