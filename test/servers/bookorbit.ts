/*
 * Simulates a BookOrbit server in memory on top of the base test server. Routes added through
 * `api` pass a token check, then a handler that reads or changes the shared `state`; a handler
 * that finds nothing returns undefined, which becomes 404. Sign-in, refresh and logout run without
 * an access token and work on the two token stores. Tests steer the server by changing `state` or
 * the token stores directly, and handlers read them on each request, so a change works from the
 * next request on.
 */
import { zipSync } from 'fflate'
import type { Epub } from '../epub.ts'
import { png } from '../media.ts'
import { createTokens, file, json, type Reply, startTestServer, type TestRequest } from './base.ts'

/* A BookOrbit test server with one account, "reader", which may request books and manage requests. */

export type OrbitFile = { id: number; epub?: Epub; narrated?: boolean; wav?: Uint8Array; seconds?: number }
export type OrbitBook = {
  id: number
  title: string
  libraryId?: number
  files: OrbitFile[]
  [member: string]: unknown
}
type Row = { id: number; [member: string]: unknown }
type TextProgress = { fileId: number; percentage: number; updatedAt: string; text: { cfi: string | null } }

/** The number of sign-ins that the server allows per minute. */
const MOST_SIGN_INS = 5
export const ORBIT_PASSWORD = 'right-password'
/**
 * The statuses behind each view. No status is in two views, so the view counts never count a
 * request twice.
 */
const VIEWS: Record<string, unknown[]> = {
  needs_action: ['pending', 'approved', 'needs_review', 'failed'],
  in_progress: ['searching', 'grabbed', 'downloading', 'importing'],
  finished: ['available'],
  closed: ['rejected', 'cancelled'],
}
const refusal = (statusCode: number, message: string | string[] = 'Refused') =>
  json({ statusCode, message }, statusCode)
/** Returns an error for unknown properties, which the real server refuses. */
function unknownMembers(given: Iterable<string>, known: readonly string[]): Reply | undefined {
  // With `size` given and only `t` and `medium` known, the answer is 400 with "property size
  // should not exist". Without unknown names the result is undefined, so callers continue after
  // `??`.
  const unknown = [...given].filter((name) => !known.includes(name))
  return unknown.length
    ? refusal(
        400,
        unknown.map((name) => `property ${name} should not exist`),
      )
    : undefined
}
const inMinutes = (minutes: number) => new Date(Date.now() + minutes * 60_000).toISOString()
const bytesOf = (content: string | Uint8Array) =>
  typeof content === 'string' ? Buffer.from(content) : content
/**
 * Keeps one archive per EPUB object, so the announced size and the download come from the same
 * bytes. Entries changed after the first use don't appear in the archive.
 */
const zipped = new WeakMap<Epub, Uint8Array>()
function contentOf({ epub, wav }: OrbitFile): Uint8Array {
  if (!epub) return wav ?? new Uint8Array()
  const bytes =
    zipped.get(epub) ??
    zipSync(Object.fromEntries(Object.entries(epub).map(([name, content]) => [name, bytesOf(content)])), {
      level: 0,
    })
  zipped.set(epub, bytes)
  return bytes
}

/**
 * The order of the spread matters: a book's own members replace the default authors and date, but
 * `libraryId` and `files` come last and always have the server's form.
 */
const bookRecord = ({ files, libraryId = 1, ...book }: OrbitBook) => ({
  authors: ['Ada Writer'],
  addedAt: '2026-08-01T10:00:00.000Z',
  ...book,
  libraryId,
  files: files.map((each) => ({
    id: each.id,
    format: each.epub ? 'epub' : 'wav',
    role: 'content',
    sizeBytes: contentOf(each).length,
    durationSeconds: each.seconds,
    mediaOverlay: each.narrated ? { available: true } : null,
  })),
})

/**
 * Builds the timeline from the audio files in their order. Files of 10 and 20 seconds give
 * chapters of 0 to 10000 and 10000 to 30000 ms and a total of 30000; a file without `seconds`
 * takes no time.
 */
function audioManifest({ id, title, files }: OrbitBook, revision = 'r1') {
  const assets = files
    .filter(({ wav }) => wav)
    .map((each, sequence) => ({
      assetId: `a${each.id}`,
      fileId: each.id,
      format: 'wav',
      sequence,
      durationMs: (each.seconds ?? 0) * 1000,
      sizeBytes: contentOf(each).length,
    }))
  let totalDurationMs = 0
  const chapters = assets.map(({ assetId, durationMs }, index) => {
    const startMs = totalDurationMs
    totalDurationMs += durationMs
    return {
      id: `c${index}`,
      title: `Part ${index + 1}`,
      assetId,
      startMs,
      endMs: totalDurationMs,
      assetOffsetMs: 0,
    }
  })
  const book = { id, title, authors: ['Ada Writer'], narrators: [] }
  return {
    schema: 'bookorbit.audiobook-manifest',
    schemaVersion: 2,
    revision,
    book,
    assets,
    chapters,
    totalDurationMs,
  }
}

/**
 * Resolves once the server listens. The given array itself becomes `state.books`, and metadata
 * changes are written to its book objects, so tests that share book objects affect each other.
 */
export async function startBookOrbit(books: OrbitBook[] = []) {
  const tokens = createTokens('access')
  const refreshTokens = createTokens('refresh')
  const state = {
    books,
    user: {
      id: 1,
      username: 'reader',
      isSuperuser: false,
      permissions: ['library_download', 'book_request_access', 'manage_book_requests'],
    },
    libraries: [{ id: 1, name: 'Fiction', accessLevel: 'editor' }],
    accessMinutes: 15,
    annotations: [] as Row[],
    textProgress: new Map<number, TextProgress>(),
    playback: new Map<number, Record<string, unknown>>(),
    /** Simulates a release from before late 2026, which refuses the properties that were added then. */
    isOldRelease: false,
    /** The revision in every audio manifest. */
    audioRevision: 'r1',
    /** The results of the metadata sources. */
    candidates: [] as Record<string, unknown>[],
    bookRequests: [] as Row[],
  }
  let lastId = 100
  let signIns: number[] = []

  // Adds a new pair of tokens without ending earlier ones. `accessMinutes` only sets the announced
  // expiry: the access token is accepted until `tokens.expire` removes it.
  const issueSession = () => ({
    user: state.user,
    accessToken: tokens.issue(),
    refreshToken: refreshTokens.issue(),
    accessTokenExpiresAt: inMinutes(state.accessMinutes),
    refreshTokenExpiresAt: inMinutes(10_000),
    sessionId: ++lastId,
  })
  /** Accepts a refresh token once. */
  function spendRefreshToken(request: TestRequest) {
    // The check has to come before the expiry, or no token would ever pass. A second refresh or
    // logout with the same token gets 401.
    const { refreshToken } = request.json<{ refreshToken: string }>()
    const isValid = refreshTokens.accepts(refreshToken)
    refreshTokens.expire(refreshToken)
    return isValid
  }

  const peer = await startTestServer({
    'GET /api/v1/auth/login-options': () =>
      json({
        passwordLoginEnabled: true,
        oidcProviders: [{ slug: 'family', displayName: 'Family ID', clientId: 'orbit' }],
      }),
    'POST /api/v1/auth/login'(request) {
      // Records the attempt before the limit is checked, so refused attempts count too. The sixth
      // attempt within 60 seconds gets 429, even with the right password.
      signIns = [...signIns.filter((at) => at > Date.now() - 60_000), Date.now()]
      if (signIns.length > MOST_SIGN_INS) return refusal(429, 'ThrottlerException: Too Many Requests')
      const form = request.json<{ password: string }>()
      const known = ['username', 'password', 'clientKind', 'deviceLabel']
      return (
        unknownMembers(Object.keys(form), known) ??
        (form.password === ORBIT_PASSWORD ? json(issueSession()) : refusal(401))
      )
    },
    'POST /api/v1/auth/refresh': (request) =>
      spendRefreshToken(request) ? json(issueSession()) : refusal(401),
    'POST /api/v1/auth/logout': (request) => (spendRefreshToken(request) ? { status: 204 } : refusal(401)),
  })

  /** Adds a route below "/api/v1" that needs a token. If a handler returns nothing, the answer is 404. */
  function api(pattern: string, handle: (request: TestRequest) => Reply | undefined) {
    // Turns `GET /auth/me` into `GET /api/v1/auth/me`. The token is checked first, so a request
    // without one gets 401 also for an unknown item.
    peer.route(pattern.replace(' /', ' /api/v1/'), (request) =>
      tokens.accepts(request.bearer) ? (handle(request) ?? refusal(404)) : refusal(401),
    )
  }
  // Compares as strings, since ids from paths and queries are text. A missing id finds nothing.
  const byId = <Item extends { id: number }>(items: Item[], id: string | null | undefined) =>
    items.find((item) => String(item.id) === id)
  // Searches all books, so file ids have to be unique across books.
  const fileOf = (id: string | null | undefined) =>
    byId(
      state.books.flatMap(({ files }) => files),
      id,
    )
  // Finds the item named by the route's `:id` and passes it on; an unknown id gives undefined and
  // thus 404. The list is a function because deletions and merges replace the arrays, and a list
  // taken at startup would go stale.
  function ofItem<Item extends { id: number }>(
    items: () => Item[],
    handle: (item: Item, request: TestRequest) => Reply,
  ) {
    return (request: TestRequest) => {
      const item = byId(items(), request.params.id)
      return item && handle(item, request)
    }
  }
  function sendFile(request: TestRequest, content: string | Uint8Array | undefined, type?: string) {
    return content === undefined ? undefined : file(request, bytesOf(content), type)
  }
  const epubEntry = ({ query, params }: TestRequest) => fileOf(query.get('fileId'))?.epub?.[params.path ?? '']

  api('GET /app-info', () => json({ version: '2.9.0', features: ['book-request-pairs'] }))
  api('GET /auth/me', () => json(state.user))
  api('GET /libraries', () => json(state.libraries))
  api('POST /libraries/:id/books', (request) => {
    const { page, size } = request.json<{ pagination: { page: number; size: number } }>().pagination
    // A superuser may list a library that isn't in `state.libraries`; other users get 403.
    if (!state.user.isSuperuser && !byId(state.libraries, request.params.id)) return refusal(403)
    const all = state.books.filter(({ libraryId = 1 }) => String(libraryId) === request.params.id)
    // Pages count from 0: page 1 with size 2 holds the third and fourth book. The list tells less
    // than the book's own route: members set to undefined vanish from the JSON. The files come in
    // reverse, so a client can't rely on the same order in both.
    const items = all.slice(page * size, (page + 1) * size).map((book) => {
      const { files, ...record } = bookRecord(book)
      return {
        ...record,
        ...Object.fromEntries(['libraryId', 'description', 'coverVersion'].map((name) => [name, undefined])),
        files: files.map((each) => ({ ...each, durationSeconds: undefined })).toReversed(),
      }
    })
    return json({ items, total: all.length, page, size }, 201)
  })
  api(
    'GET /books/:id',
    ofItem(
      () => state.books,
      (book) => json(bookRecord(book)),
    ),
  )
  api(
    'PATCH /books/:id/metadata-and-locks',
    ofItem(
      () => state.books,
      (book, request) => {
        const { metadata, lockedFields } = request.json<{
          metadata?: { seriesMemberships?: { seriesIndex: unknown }[] }
          lockedFields: string[]
        }>()
        if (
          state.isOldRelease &&
          metadata?.seriesMemberships?.some((one) => typeof one.seriesIndex === 'string')
        )
          return refusal(400, ['metadata.seriesMemberships.0.seriesIndex must be a number'])
        if (state.isOldRelease && lockedFields.includes('audioCover'))
          return refusal(400, [
            'each value in lockedFields must be one of the following values: title, cover',
          ])
        // Written to the book itself, so later requests return the new metadata. Metadata may be
        // missing, but the locked fields are replaced as a whole.
        return json(bookRecord(Object.assign(book, metadata, { lockedFields })))
      },
    ),
  )
  api(
    'POST /books/:id/cover',
    ofItem(
      () => state.books,
      ({ lockedFields = [] }) =>
        state.isOldRelease && (lockedFields as string[]).includes('cover')
          ? refusal(409, 'Metadata fields are locked: cover')
          : { status: 204 },
    ),
  )
  for (const size of ['cover', 'thumbnail'])
    api(
      `GET /books/:id/${size}`,
      (request) =>
        unknownMembers(request.query.keys(), ['t', 'medium', ...(state.isOldRelease ? [] : ['size'])]) ??
        file(request, png(60, 90, [90, 60, 140], [220, 210, 240]), 'image/png'),
    )
  // Like the real server, answers a request for a range with the whole file
  api('GET /books/files/:id/download', ({ params }) => {
    if (!state.user.permissions.includes('library_download')) return refusal(403)
    const book = state.books.find(({ files }) => files.some(({ id }) => String(id) === params.id))
    // The folder is missing on the server's disk, but the book is still listed
    const found = book?.status === 'missing' ? undefined : fileOf(params.id)
    return found && { headers: { 'accept-ranges': 'bytes' }, body: contentOf(found) }
  })

  api(
    'GET /audiobooks/:id/manifest',
    ofItem(
      () => state.books,
      (book) => json(audioManifest(book, state.audioRevision)),
    ),
  )
  // Asset ids are "a" plus the file id, so `a12` leads to file 12.
  api('GET /audiobooks/:id/assets/:asset/content', (request) =>
    sendFile(request, fileOf(request.params.asset?.slice(1))?.wav, 'audio/wav'),
  )
  api('GET /epub/:id/info', ({ query }) =>
    json({ manifest: Object.keys(fileOf(query.get('fileId'))?.epub ?? {}).map((href) => ({ href })) }),
  )
  // `mimetype` gets 404 even if the EPUB contains it.
  api('GET /epub/:id/file/*path', (request) =>
    sendFile(request, request.params.path === 'mimetype' ? undefined : epubEntry(request)),
  )
  api('GET /epub/:id/media-overlay/file/*path', (request) =>
    sendFile(request, epubEntry(request), 'audio/wav'),
  )

  // A book without a saved state gets JSON `null`, not 404.
  api('GET /audiobooks/:id/playback-state', ({ params }) =>
    json(state.playback.get(Number(params.id)) ?? null),
  )
  api(
    'PUT /audiobooks/:id/playback-state',
    ofItem(
      () => state.books,
      (book, request) => {
        const write = request.json<{
          assetId: string
          positionMs: number
          baseRevision: number
          manifestRevision: string
        }>()
        if (write.manifestRevision !== state.audioRevision) return refusal(412)
        // A write must build on the stored revision, 0 at first. Base 0 is stored as revision 1,
        // after which another write with base 0 gets 409 and one with base 1 succeeds.
        if (write.baseRevision !== (state.playback.get(book.id)?.revision ?? 0)) return refusal(409)
        const { chapters, totalDurationMs } = audioManifest(book)
        // Turns the position within a file into one within the book: 5000 ms into the second of
        // two files of 10 and 20 seconds is (10000 + 5000) / 30000, so 50 percent. An unknown
        // asset counts from the start.
        const startMs = chapters.find(({ assetId }) => assetId === write.assetId)?.startMs ?? 0
        state.playback.set(book.id, {
          ...write,
          revision: write.baseRevision + 1,
          percentage: ((startMs + write.positionMs) / totalDurationMs) * 100,
        })
        return json(state.playback.get(book.id))
      },
    ),
  )
  api('GET /reading-progress', () => json({ items: [...state.textProgress.values()] }))
  api('PUT /reading-progress', (request) => {
    const { writes } = request.json<{ writes: (TextProgress & { editedAt: string })[] }>()
    // The last write per file wins without a revision check, and the client's `editedAt` becomes
    // `updatedAt`.
    for (const write of writes) state.textProgress.set(write.fileId, { ...write, updatedAt: write.editedAt })
    return json({ results: writes.map(({ fileId }) => ({ fileId, status: 'saved' })) })
  })

  api('GET /books/:id/annotations', ({ params, query }) => {
    const all = state.annotations.filter(({ bookId }) => String(bookId) === params.id)
    // Pages count from 1 here, with 100 annotations each: page 2 starts at index 100.
    const page = Number(query.get('page'))
    return json({ items: all.slice((page - 1) * 100, page * 100), total: all.length, page })
  })
  api('POST /books/:id/annotations', (request) => {
    const refused = unknownMembers(Object.keys(request.json<object>()), [
      'cfi',
      'text',
      'color',
      'note',
      'bookFileId',
    ])
    if (refused) return refused
    const annotation = { ...request.json<object>(), id: ++lastId, bookId: Number(request.params.id) }
    state.annotations.push(annotation)
    return json(annotation, 201)
  })
  api(
    'PATCH /books/:book/annotations/:id',
    ofItem(
      () => state.annotations,
      (annotation, request) => json(Object.assign(annotation, request.json())),
    ),
  )
  api(
    'DELETE /books/:book/annotations/:id',
    ofItem(
      () => state.annotations,
      (annotation) => {
        state.annotations = state.annotations.filter((other) => other !== annotation)
        return { status: 204 }
      },
    ),
  )

  const requestListMembers = ['page', 'limit', 'sortBy', 'sortDir', 'status', 'includeDismissed']
  // Serves both the user's and the admin's list. `page`, `limit` and the sorting are accepted, but
  // all matches are sent in the order they were added.
  function listRequests({ query }: TestRequest) {
    const refused = unknownMembers(query.keys(), [
      ...requestListMembers,
      ...(state.isOldRelease ? [] : ['view']),
    ])
    if (refused) return refused
    // A known view decides alone; otherwise the repeated `status` values do, and with none of them
    // every request is listed.
    const statuses = VIEWS[query.get('view') ?? ''] ?? query.getAll('status')
    const items = state.bookRequests.filter(({ status }) => !statuses.length || statuses.includes(status))
    return json({ items, total: items.length })
  }
  // `change` is applied after the request's body and so wins over it. The body must be JSON; an
  // empty one fails to parse and ends in a 500.
  const changeRequest = (change: object) =>
    ofItem(
      () => state.bookRequests,
      (row, request) => json(Object.assign(row, request.json(), change)),
    )
  api(
    'GET /metadata-fetch/stream',
    ({ query }) =>
      unknownMembers(query.keys(), [
        'title',
        'mediaKind',
        'mediaKinds',
        ...(state.isOldRelease ? [] : ['resultsPerProvider']),
      ]) ?? {
        headers: { 'content-type': 'text/event-stream' },
        body: state.candidates.map((each) => `data: ${JSON.stringify(each)}\n\n`).join(''),
      },
  )
  api('POST /book-requests/availability', (request) =>
    json(
      request
        .json<{ items: { title: string }[] }>()
        .items.map(({ title }) => ({ ownedBookId: state.books.find((book) => book.title === title)?.id })),
    ),
  )
  api('POST /book-requests', (request) => {
    // The server's members come after the client's, so a request always starts as pending under
    // its own id.
    const row = {
      ...request.json<object>(),
      id: ++lastId,
      userId: 1,
      requesterName: 'reader',
      status: 'pending',
      createdAt: inMinutes(0),
    }
    state.bookRequests.push(row)
    return json({ request: row, subscribed: false }, 201)
  })
  api('GET /book-requests', listRequests)
  api(
    'GET /book-requests/:id',
    ofItem(
      () => state.bookRequests,
      (row) => json(row),
    ),
  )
  api('GET /admin/book-requests', listRequests)
  // Counts with the same table that filters the lists, so a count equals the length of its view.
  api('GET /admin/book-requests/view-counts', () =>
    json(
      Object.fromEntries(
        Object.entries(VIEWS).map(([view, statuses]) => [
          view,
          state.bookRequests.filter(({ status }) => statuses.includes(status)).length,
        ]),
      ),
    ),
  )
  api('GET /admin/book-requests/:id/releases', () =>
    json({
      releases: [
        { indexerId: 1, guid: 'g1', title: 'A clean copy', format: 'epub', sizeBytes: 900_000, seeders: 0 },
      ],
      enabledIndexerCount: 1,
    }),
  )
  api('POST /admin/book-requests/:id/approve', changeRequest({ status: 'approved', decidedByName: 'reader' }))
  api(
    'POST /admin/book-requests/:id/grab',
    changeRequest({
      status: 'downloading',
      download: { id: 1, releaseTitle: 'A clean copy', progressPercent: 40 },
    }),
  )
  api('POST /admin/book-requests/:id/fulfill', changeRequest({ status: 'available' }))

  // `api` and `state` are returned so that other modules can add routes to the running server; as
  // the newest route goes first, they can also replace one.
  return { ...peer, state, tokens, refreshTokens, issueSession, api }
}
export type BookOrbitPeer = Awaited<ReturnType<typeof startBookOrbit>>
