import { diagnosticLogging, logger } from '#app/core/logging/logger.ts'
import { withoutTrailingSlashes } from '#app/lib/addresses/trailing-slashes.ts'
import { retryTransientNetworkError } from '#app/lib/async/transient-retry.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { GoneError } from '#app/lib/errors/failure-code.ts'
import { UNREADABLE_ANSWER } from '#app/lib/json/answer-json.ts'
import { noteServerClock } from '#app/lib/time/server-clocks.ts'
import { type DeviceRequest, deviceFetch } from '#app/platform/network.ts'
import type {
  AbsAuthor,
  AbsFilterData,
  AbsItem,
  AbsLibrary,
  AbsPage,
  AbsProgress,
  AbsSeries,
  AbsUserAnswer,
} from './records.ts'
import { itemPath } from './urls.ts'

/* The only code that talks to an Audiobookshelf server. It keeps no state. */

const DEFAULT_TIMEOUT_MS = 15_000
const SYNC_PAGE_SIZE = 100

class AbsFetchError extends Error {
  override name = 'AbsFetchError'
  /** Null when no answer arrived, or its body isn't JSON. */
  readonly statusCode: number | null
  readonly url: string

  constructor(message: string, statusCode: number | null, url: string, cause?: unknown) {
    super(message, { cause })
    this.statusCode = statusCode
    this.url = url
  }
}
export const absStatusOf = (error: unknown): number | null =>
  error instanceof AbsFetchError ? error.statusCode : null
/** Whether the answer came from something that isn't Audiobookshelf. */
export const isFromOtherServer = (error: unknown): boolean =>
  error instanceof AbsFetchError &&
  (error.cause instanceof SyntaxError || error.statusCode === 404 || error.statusCode === 405)

export type AbsAuth = { baseUrl: string; token: string }
type Call = AbsAuth & { timeoutMs?: number; signal?: AbortSignal }
type OfLibrary = Call & { libraryId: string }
type OfItem = Call & { itemId: string }
type Query = Record<string, string | number | false | undefined>
type Options = { method?: string; query?: Query; body?: unknown }

function requestUrl(baseUrl: string, path: string, query: Query = {}): string {
  const given = Object.entries(query).flatMap(([key, value]) =>
    value === undefined || value === false ? [] : [[key, String(value)]],
  )
  return `${withoutTrailingSlashes(baseUrl)}${path}${given.length ? `?${new URLSearchParams(given)}` : ''}`
}

const httpError = ({ status, statusText }: Response, url: string) =>
  new AbsFetchError(`HTTP ${status}: ${statusText}`, status, url)

/** Sends one request. The time limit includes reading the body. */
async function send(
  { baseUrl, token, timeoutMs = DEFAULT_TIMEOUT_MS, signal }: Call,
  path: string,
  { method = 'GET', query, body }: Options,
): Promise<{ response: Response; url: string }> {
  const url = requestUrl(baseUrl, path, query)
  if (diagnosticLogging()) logger.info(`[ABS] ${method} ${url}`)
  const timeout = AbortSignal.timeout(timeoutMs)
  const response = await deviceFetch(url, {
    method,
    headers: { ...(token && { Authorization: `Bearer ${token}` }), 'Content-Type': 'application/json' },
    body: body === undefined ? undefined : JSON.stringify(body),
    signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
  }).catch((error: unknown) => {
    const message = syncErrorMessage(error)
    if (!signal?.aborted) logger.error(`[ABS] fetch error url=${url} message=${message}`)
    throw new AbsFetchError(message, null, url, error)
  })
  noteServerClock(baseUrl, response)
  if (!response.ok) throw httpError(response, url)
  return { response, url }
}

/** A proxy that asks for a sign-in answers with its page, as if the request had succeeded. */
function refuseWebPage(response: Response, url: string): void {
  if (response.headers.get('content-type')?.startsWith('text/html'))
    throw new AbsFetchError(UNREADABLE_ANSWER, null, url, new SyntaxError(UNREADABLE_ANSWER))
}

/** For requests whose answer says nothing but that they succeeded. */
async function write(call: Call, path: string, options: Options): Promise<void> {
  const { response, url } = await send(call, path, options)
  refuseWebPage(response, url)
}

async function requestOnce<Answer>(call: Call, path: string, options: Options): Promise<Answer> {
  const { response, url } = await send(call, path, options)
  return response.json().catch((error: unknown) => {
    throw new AbsFetchError(`JSON parse failed: ${syncErrorMessage(error)}`, null, url, error)
  })
}

const get = <Answer>(call: Call, path: string, query?: Query): Promise<Answer> =>
  retryTransientNetworkError(() => requestOnce<Answer>(call, path, { query }), {
    onRetry: (error, retry) =>
      logger.info(`[ABS] connection dropped, retry ${retry}: ${syncErrorMessage(error)}`),
  })

const getOfLibrary = <Answer>(call: OfLibrary, resource: string, query?: Query) =>
  get<Answer>(call, `/api/libraries/${encodeURIComponent(call.libraryId)}/${resource}`, query)

export function absLogin(
  baseUrl: string,
  credentials: { username: string; password: string },
): Promise<AbsUserAnswer> {
  logger.warn(`[ABS] POST ${requestUrl(baseUrl, '/login')}`)
  return requestOnce({ baseUrl, token: '' }, '/login', { method: 'POST', body: credentials })
}

/** Returns whether Audiobookshelf answers at this address. Sends no credentials. */
export const absAnswersAt = (baseUrl: string): Promise<boolean> =>
  requestOnce<{ success?: boolean } | null>({ baseUrl, token: '' }, '/ping', {}).then(
    (answer) => answer?.success === true,
    () => false,
  )

export const absAuthorize = (call: Call): Promise<AbsUserAnswer> =>
  requestOnce(call, '/api/authorize', { method: 'POST', body: {} })

export const absGetLibraries = (call: Call) => get<{ libraries: AbsLibrary[] }>(call, '/api/libraries')

export type AbsItemsQuery = { limit?: number; page?: number; sort?: string; desc?: boolean; filter?: string }

export function absGetLibraryItems(call: OfLibrary & AbsItemsQuery): Promise<AbsPage<AbsItem>> {
  const { limit = 50, page = 0, sort, desc, filter } = call
  const query = { limit, page, sort: sort || undefined, desc: desc && 1, filter: filter || undefined }
  return getOfLibrary(call, 'items', query)
}

/**
 * Returns the items of a library of books or of podcasts. `isWhole` is false when the number of items differs from the
 * server's total: an item that is removed between two requests moves another onto a page that was read already.
 */
export async function absGetAllItems(call: OfLibrary): Promise<{ items: AbsItem[]; isWhole: boolean }> {
  const items = new Map<string, AbsItem>()
  const totals = new Set<number>()
  for (let page = 0; ; page++) {
    const { results, total } = await absGetLibraryItems({ ...call, limit: SYNC_PAGE_SIZE, page })
    totals.add(total)
    const before = items.size
    for (const item of results) items.set(item.id, item)
    // A proxy that removes the query would return the same page for ever
    if (results.length < SYNC_PAGE_SIZE || items.size === before)
      return { items: [...items.values()], isWhole: totals.size === 1 && totals.has(items.size) }
  }
}

export const absGetSeries = ({
  limit = 100,
  page = 0,
  ...call
}: OfLibrary & { limit?: number; page?: number }) =>
  getOfLibrary<AbsPage<AbsSeries>>(call, 'series', { limit, page, sort: 'name' })

export const absGetAuthors = (call: OfLibrary) => getOfLibrary<{ authors: AbsAuthor[] }>(call, 'authors')

export const absGetFilterData = (call: OfLibrary) => getOfLibrary<AbsFilterData>(call, 'filterdata')

export const absSearch = (call: OfLibrary & { query: string; limit?: number }) =>
  getOfLibrary<{ authors?: AbsAuthor[] }>(call, 'search', { q: call.query, limit: call.limit || undefined })

export const absGetItem = (call: OfItem) =>
  get<AbsItem>(call, itemPath(call.itemId), { expanded: 1, include: 'progress' })

export const absGetPodcastItem = (call: OfItem) => get<AbsItem>(call, itemPath(call.itemId), { expanded: 1 })

/** The server still lists an item whose folder was moved or deleted. */
export function requireFiles(item: AbsItem): AbsItem {
  if (item.isMissing) throw new GoneError("This book's files are missing on your Audiobookshelf server.")
  return item
}

export const absGetAuthor = (call: Call & { authorId: string }) =>
  get<AbsAuthor>(call, `/api/authors/${encodeURIComponent(call.authorId)}`)

const progressPath = (itemId: string) => `/api/me/progress/${encodeURIComponent(itemId)}`

/** Returns null when the user has no progress on the item. */
export const absGetProgress = (call: OfItem): Promise<AbsProgress | null> =>
  get<AbsProgress>(call, progressPath(call.itemId)).catch((error: unknown) => {
    if (absStatusOf(error) === 404) return null
    throw error
  })

export const absUpdateProgress = (call: OfItem & { progress: AbsProgress }): Promise<void> =>
  write(call, progressPath(call.itemId), { method: 'PATCH', body: call.progress })

const lacksRight = (right: string, url: string) =>
  new AbsFetchError(`Your account can't ${right} on this server.`, 403, url)

export async function absUpdateMedia(call: OfItem & { payload: object }): Promise<void> {
  const path = `${itemPath(call.itemId)}/media`
  await write(call, path, { method: 'PATCH', body: call.payload }).catch((error: unknown) => {
    throw absStatusOf(error) === 403 ? lacksRight('edit items', path) : error
  })
}

/** The server accepts only files whose name has an image extension. */
type CoverSource = { url: string } | { file: { uri: string; name: string; type: string } }

export async function absUploadCover({
  baseUrl,
  token,
  itemId,
  source,
}: AbsAuth & { itemId: string; source: CoverSource }): Promise<void> {
  const url = requestUrl(baseUrl, `${itemPath(itemId)}/cover`)
  const authorization = { Authorization: `Bearer ${token}` }
  const content: DeviceRequest =
    'url' in source
      ? {
          headers: { ...authorization, 'Content-Type': 'application/json' },
          body: JSON.stringify({ url: source.url }),
        }
      : { headers: authorization, form: [['cover', source.file]] }
  const response = await deviceFetch(url, { method: 'POST', ...content })
  if (response.status === 403) throw lacksRight('upload covers', url)
  if (!response.ok) throw httpError(response, url)
  refuseWebPage(response, url)
}
