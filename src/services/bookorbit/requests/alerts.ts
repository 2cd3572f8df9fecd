/*
 * Compares the requests just read with what an earlier check recorded, and words the resulting
 * notification. Nothing is stored here: the caller passes in the old fence or snapshot and must
 * save the new one, or the next check finds the same changes again. Admin requests need just the
 * fence, while a user's own requests also need the last status of each.
 */
import { isRecord } from '#app/lib/json/is-record.ts'
import { type BookOrbitRequest, isOpenStatus, type RequestMedium } from './request.ts'

/* Decides which changes of requests cause a notification. A fence is the highest request id seen so far. */

const raisedFence = (requests: readonly BookOrbitRequest[], fence = 0) =>
  Math.max(fence, ...requests.map(({ id }) => id))

/** Without a fence, no request is new: the first check only records the current state. */
export const pickNewRequests = (requests: readonly BookOrbitRequest[], fence: number | null) => ({
  fresh: requests.filter(({ id }) => fence !== null && id > fence).toSorted((a, b) => b.id - a.id),
  newFence: raisedFence(requests, fence ?? 0),
})

export type MyRequestSnapshot = { fence: number; statuses: Record<string, unknown> }
/**
 * Returns null for an unusable value, which `findMyRequestAlerts` treats as a first check without
 * alerts. The statuses stay unknown because they are merely compared.
 */
export const parseMyRequestSnapshot = (value: unknown): MyRequestSnapshot | null =>
  isRecord(value) && typeof value.fence === 'number' && isRecord(value.statuses)
    ? { fence: value.fence, statuses: value.statuses }
    : null

export type MyRequestAlert = {
  kind: 'arrived' | 'approved'
  request: BookOrbitRequest
  mediaKinds: RequestMedium[]
}

function alertKind({ id, status, selfServe }: BookOrbitRequest, { fence, statuses }: MyRequestSnapshot) {
  // A request without a recorded status is taken as pending if it is newer than the fence,
  // otherwise as unchanged. With fence 40, an unrecorded request 42 that is already approved
  // causes an alert, but an unrecorded request 30 doesn't.
  const before = statuses[id] ?? (id > fence ? 'pending' : status)
  if (before === status) return null
  if (status === 'available') return 'arrived'
  // A failed request counts as open, so it has to be excluded here. A jump from pending straight
  // to searching still counts as approved.
  const isApproved = isOpenStatus(status) && status !== 'failed'
  return before === 'pending' && !selfServe && isApproved ? 'approved' : null
}
const arePair = (a: BookOrbitRequest, b: BookOrbitRequest) =>
  a.companionRequestId === b.id || b.companionRequestId === a.id

/** Returns available books first, then the newest. Two requests for the formats of one book cause one notification. */
export function findMyRequestAlerts(
  requests: readonly BookOrbitRequest[],
  previous: MyRequestSnapshot | null,
) {
  const alerts: MyRequestAlert[] = []
  for (const request of requests) {
    const kind = previous && alertKind(request, previous)
    if (!kind) continue
    // The kinds must match too: if the ebook has arrived and its audiobook was just approved, they
    // stay two alerts.
    const pair = alerts.find((alert) => alert.kind === kind && arePair(alert.request, request))
    if (pair) pair.mediaKinds.push(request.mediaKind)
    else alerts.push({ kind, request, mediaKinds: [request.mediaKind] })
  }
  alerts.sort(
    (a, b) => Number(b.kind === 'arrived') - Number(a.kind === 'arrived') || b.request.id - a.request.id,
  )
  // Replaces the old statuses instead of merging them. A request that drops out of the list loses
  // its entry, but its id is not above the fence, so it causes no alert if it returns.
  const statuses = Object.fromEntries(requests.map(({ id, status }) => [id, status]))
  return { alerts, snapshot: { fence: raisedFence(requests, previous?.fence), statuses } }
}

export function myRequestNotificationCopy(
  [first, ...others]: readonly MyRequestAlert[],
  serverName: string,
): { title: string; body: string } | null {
  if (!first) return null
  // The text describes the first alert and merely counts the rest: three alerts give the title "3
  // request updates" and a body ending in "2 more requests moved too."
  const media = new Set(first.mediaKinds).size > 1 ? 'ebook and audiobook' : first.request.mediaKind
  const body = `"${first.request.title}" (${media}) ${first.kind === 'arrived' ? 'is in your library' : 'was approved'} on ${serverName}.`
  if (others.length)
    return {
      title: `${others.length + 1} request updates`,
      body: `${body} ${others.length} more ${others.length === 1 ? 'request' : 'requests'} moved too.`,
    }
  return first.kind === 'arrived'
    ? { title: 'Your requested book is here', body }
    : { title: 'Request approved', body: `${body} You'll hear again when it's in your library.` }
}
