/*
 * Lists book requests and carries out what users and admins decide about them. The lists share one
 * paging loop, which parses and deduplicates the items, and differ in path, filter, order and page
 * limit. Actions are sent as small JSON bodies to a route below the request's or the admin path,
 * and errors of the client reach the caller, except the one that makes the admin list fall back to
 * single statuses.
 */
import { chunk, orderBy } from 'es-toolkit/array'
import { listOf, numberOrNull } from '#app/lib/json/loose-json.ts'
import { type BookOrbitClient, post } from '#app/services/bookorbit/client.ts'
import { hasStatus } from '#app/services/bookorbit/errors.ts'
import { array, isCount, record, records, trimmedOrNull } from '#app/services/bookorbit/validators.ts'
import {
  type AdminAction,
  type BookOrbitRequest,
  parseRequest,
  type RequestAction,
  REQUEST_VIEW_STATUSES,
  type RequestView,
} from './request.ts'

export const ADMIN_PATH = '/admin/book-requests'
export const NOTE_MAX_LENGTH = 2000
/**
 * Sets both the length of a page and the number of ids in one bulk call.
 */
const PAGE_SIZE = 100

/** Returns undefined for a blank note, so that JSON leaves it out. */
const noteOf = (note: string | undefined): string | undefined =>
  note?.trim().slice(0, NOTE_MAX_LENGTH) || undefined

async function listPages(
  client: BookOrbitClient,
  path: string,
  query: Record<string, string>,
  maxPages: number,
): Promise<BookOrbitRequest[]> {
  // The list can shift between two calls, so a request may appear on two pages. The first copy is
  // kept, and the map preserves the server's order.
  const requests = new Map<number, BookOrbitRequest>()
  for (let page = 1; page <= maxPages; page++) {
    const search = new URLSearchParams({
      page: String(page),
      limit: String(PAGE_SIZE),
      sortBy: 'createdAt',
      ...query,
    })
    const answer = record(await client.json(`${path}?${search}`))
    const items = array(answer.items).map(parseRequest)
    for (const request of items) if (!requests.has(request.id)) requests.set(request.id, request)
    // Stops at a short page or once the total is reached. With a total of 250, pages of 100, 100
    // and 50 are read. Without a total, 0 is assumed and the first page is the last.
    if (items.length < PAGE_SIZE || requests.size >= (numberOrNull(answer.total) ?? 0)) break
  }
  return [...requests.values()]
}

/** Returns the requests that the user made or joined, newest first. */
export const listMyRequests = (client: BookOrbitClient, { includeHidden = false, maxPages = 10 } = {}) =>
  listPages(
    client,
    '/book-requests',
    { sortDir: 'desc', ...(includeHidden && { includeDismissed: 'true' }) },
    maxPages,
  )

/**
 * Reads one page, so at most the 100 oldest pending requests.
 */
export const listAwaitingApproval = (client: BookOrbitClient) =>
  listPages(client, ADMIN_PATH, { status: 'pending', sortDir: 'asc' }, 1)

export async function listAdminRequests(
  client: BookOrbitClient,
  view: RequestView,
): Promise<BookOrbitRequest[]> {
  // Views with unfinished work start with the oldest request, the others with the newest.
  const sortDir = view === 'needs_action' || view === 'in_progress' ? 'asc' : 'desc'
  try {
    return await listPages(client, ADMIN_PATH, { view, sortDir }, 5)
  } catch (error) {
    // Older servers don't know `view`
    if (!hasStatus(error, 400)) throw error
    // Each status is sorted on its own, so the joined lists must be sorted again. `createdAt` is
    // text, so this relies on the times sorting correctly as text.
    const lists = await Promise.all(
      REQUEST_VIEW_STATUSES[view].map((status) => listPages(client, ADMIN_PATH, { status, sortDir }, 5)),
    )
    return orderBy(lists.flat(), ['createdAt'], [sortDir])
  }
}

export async function adminViewCounts(client: BookOrbitClient): Promise<Record<RequestView, number>> {
  const counts = record(await client.json(`${ADMIN_PATH}/view-counts`))
  // A missing or invalid count becomes 0, so one bad number doesn't fail the rest.
  const of = (view: RequestView) => (isCount(counts[view]) ? counts[view] : 0)
  return {
    needs_action: of('needs_action'),
    in_progress: of('in_progress'),
    finished: of('finished'),
    closed: of('closed'),
  }
}

/**
 * The route and options for each action. Leaving deletes the user's subscription, and cancelling
 * tells the server to keep the files.
 */
const ACTION_CALLS = {
  leave: ['subscription', { method: 'DELETE' }],
  cancel: ['cancel', post({ deleteFiles: false })],
  hide: ['dismiss', post({})],
  restore: ['restore', post({})],
} as const
/**
 * Doesn't check whether the action suits the request; `requestActions` works that out.
 */
export async function runRequestAction(
  client: BookOrbitClient,
  action: RequestAction,
  id: number,
): Promise<void> {
  const [route, options] = ACTION_CALLS[action]
  await client.json(`/book-requests/${id}/${route}`, options)
}

/** Approves or declines a request. Without a library, the book is added to the server's default one. */
export async function decideRequest(
  client: BookOrbitClient,
  id: number,
  decision: 'approve' | 'reject',
  { note, libraryId }: { note?: string; libraryId?: number | null } = {},
): Promise<void> {
  // A null library becomes undefined, so like a blank note it is left out of the JSON.
  await client.json(
    `${ADMIN_PATH}/${id}/${decision}`,
    post({ decisionNote: noteOf(note), targetLibraryId: libraryId ?? undefined }),
  )
}

export type BulkActionResult = { updated: number; failed: { title: string; reason: string }[] }
/**
 * Sends the ids in chunks, one after another: 250 ids make calls with 100, 100 and 50. Refused
 * requests are collected with a reason, but a call that fails outright rejects the whole function,
 * while the chunks before it stay done.
 */
export async function bulkAdminAction(
  client: BookOrbitClient,
  action: AdminAction,
  allIds: readonly number[],
): Promise<BulkActionResult> {
  const result: BulkActionResult = { updated: 0, failed: [] }
  for (const ids of chunk(allIds, PAGE_SIZE)) {
    const answer = record(await client.json(`${ADMIN_PATH}/${action}`, post({ ids })))
    // The answer lists what it changed under `updated` or `removed`, so the lengths of both are
    // added.
    result.updated += array(answer.updated ?? []).length + listOf(answer.removed).length
    for (const { title, reason } of records(answer.failed ?? []))
      result.failed.push({
        title: trimmedOrNull(title) ?? 'A request',
        reason: trimmedOrNull(reason) ?? 'BookOrbit refused it.',
      })
  }
  return result
}
