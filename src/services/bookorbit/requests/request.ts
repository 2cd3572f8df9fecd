/*
 * Defines what a book request is and what may be done with it. `parseRequest` produces the request
 * object that the lists, alerts and actions build on, and the status tables sort it into admin
 * views and into open or closed. Rights come from the stored access snapshot, not from a call to
 * the server. The action functions combine status, ownership and subscription into the list of
 * possible actions.
 */
import { clamp } from 'es-toolkit/math'
import { isRecord } from '#app/lib/json/is-record.ts'
import { listOf, numberOrNull, stringsOf, textOrNull } from '#app/lib/json/loose-json.ts'
import { hasPermission } from '#app/services/bookorbit/library/mapping.ts'
import { storedAccess } from '#app/services/bookorbit/records.ts'
import {
  fail,
  idOrNull,
  isOneOf,
  record,
  trimmedOrNull,
  webUrlOrNull,
} from '#app/services/bookorbit/validators.ts'

/**
 * `parseRequest` refuses a status that isn't listed here. A new one also needs a place in
 * `REQUEST_VIEW_STATUSES`, or `viewOf` puts it under "closed".
 */
export const REQUEST_STATUSES = [
  'pending',
  'approved',
  'rejected',
  'cancelled',
  'searching',
  'grabbed',
  'downloading',
  'importing',
  'needs_review',
  'available',
  'failed',
] as const
export type RequestStatus = (typeof REQUEST_STATUSES)[number]
const MEDIA = ['ebook', 'audiobook', 'comic'] as const
export type RequestMedium = (typeof MEDIA)[number]

export const ADMIN_VIEWS = ['needs_action', 'in_progress', 'finished', 'closed'] as const
export type RequestView = (typeof ADMIN_VIEWS)[number]
/**
 * Each status belongs to exactly one view. The same table drives the separate calls for servers
 * that don't know views. "failed" needs action here, although `isClosedStatus` also counts it as
 * closed.
 */
export const REQUEST_VIEW_STATUSES: Record<RequestView, RequestStatus[]> = {
  needs_action: ['pending', 'approved', 'needs_review', 'failed'],
  in_progress: ['searching', 'grabbed', 'downloading', 'importing'],
  finished: ['available'],
  closed: ['rejected', 'cancelled'],
}
export const viewOf = (status: RequestStatus): RequestView =>
  ADMIN_VIEWS.find((view) => REQUEST_VIEW_STATUSES[view].includes(status)) ?? 'closed'

/** Returns whether a request is open. A failed one is both open and closed: it can be repeated or removed. */
export const isOpenStatus = (status: RequestStatus): boolean =>
  !['rejected', 'cancelled', 'available'].includes(status)
export const isClosedStatus = (status: RequestStatus): boolean => status === 'failed' || !isOpenStatus(status)

/**
 * Keeps progress within 0 to 100: 140 becomes 100, and a missing value becomes 0.
 */
export const percentOrZero = (value: unknown): number => clamp(numberOrNull(value) ?? 0, 0, 100)

export type BookOrbitRequest = ReturnType<typeof parseRequest>
/**
 * Strict about status, medium and the ids of the request and its user, lenient about the rest.
 * Lists map their items through this function, so one request with an unknown status fails the
 * whole list.
 */
export function parseRequest(value: unknown) {
  const request = record(value)
  const { status, mediaKind, download } = request
  if (!isOneOf(REQUEST_STATUSES, status)) fail('BookOrbit returned an unknown request status.')
  if (!isOneOf(MEDIA, mediaKind)) fail('BookOrbit returned an unknown request medium.')
  // These ids are compared and used in paths later, so a missing one is refused instead of
  // becoming null.
  const requiredId = (id: unknown) => idOrNull(id) ?? fail('BookOrbit returned an invalid request.')
  // Ids and names are collected from these entries separately, and each list skips missing values.
  // Their positions may therefore differ and mustn't be paired.
  const subscribers = listOf(request.subscribers).filter(isRecord)
  return {
    id: requiredId(request.id),
    userId: requiredId(request.userId),
    requesterName: trimmedOrNull(request.requesterName) ?? trimmedOrNull(request.requesterUsername) ?? '',
    mediaKind,
    status,
    title: trimmedOrNull(request.title) ?? 'Untitled',
    authors: stringsOf(request.authors),
    seriesName: trimmedOrNull(request.seriesName),
    seriesIndex: numberOrNull(request.seriesIndex),
    publishedYear: idOrNull(request.publishedYear),
    coverUrl: webUrlOrNull(request.coverUrl),
    note: trimmedOrNull(request.note),
    decisionNote: trimmedOrNull(request.decisionNote),
    statusReason: trimmedOrNull(request.statusReason),
    matchedBookId: idOrNull(request.matchedBookId),
    targetBookId: idOrNull(request.targetBookId),
    companionRequestId: idOrNull(request.companionRequestId),
    targetLibraryName: trimmedOrNull(request.targetLibraryName),
    dismissed: request.dismissed === true,
    subscriberIds: subscribers.flatMap(({ userId }) => idOrNull(userId) ?? []),
    subscriberNames: subscribers.flatMap(
      ({ name, username }) => trimmedOrNull(name) ?? trimmedOrNull(username) ?? [],
    ),
    decidedByName: trimmedOrNull(request.decidedByName) ?? trimmedOrNull(request.decidedByUsername),
    decidedAt: trimmedOrNull(request.decidedAt),
    selfServe: request.selfServe === true,
    download: isRecord(download)
      ? {
          status: textOrNull(download.status) ?? '',
          progressPercent: percentOrZero(download.progressPercent),
        }
      : null,
    createdAt: textOrNull(request.createdAt) ?? '',
    updatedAt: textOrNull(request.updatedAt) ?? '',
  }
}

/**
 * `userId` and `username` are null when the snapshot can't be read; both rights are then false.
 */
export type RequestAccess = {
  allowed: boolean
  approver: boolean
  userId: number | null
  username: string | null
}
/**
 * Returns the account's rights from a server row's `userPermissions`. The wildcard doesn't include the right to request
 * books.
 */
export function storedRequestAccess(snapshot: unknown): RequestAccess {
  const user = storedAccess(snapshot)?.user
  if (!user) return { allowed: false, approver: false, userId: null, username: null }
  // `allowed` looks for the exact permission, so that the wildcard doesn't grant it, while
  // `approver` leaves the decision to `hasPermission`. Superusers are allowed without the
  // permission.
  return {
    allowed: user.isSuperuser || user.permissions.includes('book_request_access'),
    approver: hasPermission({ user }, 'manage_book_requests'),
    userId: user.id,
    username: user.username || null,
  }
}

export type RequestAction = 'cancel' | 'leave' | 'hide' | 'restore'
/**
 * The owner can cancel and a subscriber can leave, never both. An owner's failed request is open
 * and closed at once, so it offers "cancel" and "hide", or "restore" if it was hidden.
 */
export function requestActions(request: BookOrbitRequest, userId: number): RequestAction[] {
  const actions: RequestAction[] = []
  const isOwn = request.userId === userId
  if (isOwn && isOpenStatus(request.status)) actions.push('cancel')
  if (!isOwn && request.subscriberIds.includes(userId)) actions.push('leave')
  if (isClosedStatus(request.status)) actions.push(request.dismissed ? 'restore' : 'hide')
  return actions
}

export type AdminAction = 'approve' | 'reject' | 'delete'
/**
 * A pending request is decided and a closed or failed one can be deleted. Those in between, such
 * as "downloading", offer nothing here.
 */
export function adminActions({ status }: BookOrbitRequest): AdminAction[] {
  if (status === 'pending') return ['approve', 'reject']
  return isClosedStatus(status) ? ['delete'] : []
}
